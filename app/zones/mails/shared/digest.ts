import { route, type Route } from '#core/shared/route.ts';
import '#zones/hub/shared/config.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** People on zones' teams who asked not to get the digest. */
    zoneDigestOff: string;
    /** The last day that the digest was dealt with, and the newest act that it has told of. */
    zoneDigestDay: string;
    zoneDigestUntil: string;
    /** The newest run of a rule that it has told of, by this computer's clock. */
    zoneDigestRunsUntil: string;
  }
}

export const usualHour = 7;

/** In lower case; empty without an at sign after its first character. */
export function plainAddress(value: unknown): string {
  const text = typeof value === 'string' ? value.trim().toLowerCase().replace(/^<|>$/g, '') : '';
  return text.indexOf('@') > 0 ? text : '';
}

export function addressList(text = ''): string[] {
  return [
    ...new Set(
      text
        .split(/[\s,;]+/)
        .map(plainAddress)
        .filter(Boolean),
    ),
  ];
}

export function hourOf(value: unknown): number {
  const hour = parseInt(String(value), 10);
  return Number.isNaN(hour) ? usualHour : Math.min(23, Math.max(0, hour));
}

export interface Recipient {
  email: string;
  /** Reached as a member of a zone's team, without being on the list. */
  auto: boolean;
  /** The names of the zones that their copy covers. */
  zones: string[];
}
/** Everybody on the list or on a zone's team, also those who are turned off. */
export const digestAudience: Route<object, { ok: true; scope: string; activeZones: number; recipients: Recipient[] }> = route(
  'GET',
  '/api/zones/digest-audience',
);

export interface Colleague {
  email: string;
  name: string;
  /** In the user's organization, or at their own domain; else a connection. */
  org: boolean;
}
/** The user's own side first, then connections, each by name. */
export const colleagues: Route<object, { ok: true; people: Colleague[] }> = route('GET', '/api/zones/colleagues');
export const switchReminders: Route<{ id: string; off: boolean }, { ok: true }> = route('POST', '/api/room/reminders');
