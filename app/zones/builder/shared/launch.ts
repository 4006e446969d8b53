// The walk that takes a customer's zone from the account to the people who read it.
import { route, type Route } from '#core/shared/route.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import type { ShelfRow } from './ask/routes.ts';
import type { Person } from './routes.ts';

export type TickedPerson = Person & { on: boolean };
export interface LaunchStart {
  ok: true;
  company: { id: string; name: string };
  zone: { id: string; url: string; askOn: boolean; highlightsOn: boolean } | null;
  people: TickedPerson[];
  resources: ShelfRow[];
  templates: { id: string; name: string }[];
}
export const launchStart: Route<{ companyId: string }, LaunchStart> = route('GET', '/api/room/launch/start');

export interface Extras {
  highlights: boolean;
  /** Absent where the chat was off and stays off. */
  ask?: boolean | undefined;
  docs?: string[] | undefined;
}
export interface ExtrasDone {
  ok: true;
  ask?: { on: boolean; resources: number; error?: string };
  /** `wrote` tells that the lines are new, and not those that were kept. */
  highlights?: { count: number; wrote: boolean; error?: string };
  needsPublish: boolean;
}
export const launchExtras: Route<Extras & { id: string }, ExtrasDone> = route('POST', '/api/room/launch/extras');

/** Of an account's customer zone. */
export const zoneStatus: Route<{ companyId: string }, { ok: true; published: boolean; publishedAt: string; id: string; url: string }> =
  route('GET', '/api/room/status');

export type Step = 'publish' | 'extras' | 'send';
export interface Wishes {
  ask: boolean;
  highlights: boolean;
  /** The page has a chat, which the walk takes off. */
  askOff: boolean;
  /** The same of its banner. */
  highlightsOff?: boolean;
  /** The account has a zone. */
  exists: boolean;
}

/** A new zone has nothing to hang the extras on until it is published. */
export function plan({ ask, highlights, askOff, highlightsOff, exists }: Wishes): Step[] {
  if (!ask && !highlights && !askOff && !highlightsOff) return ['publish', 'send'];
  return exists ? ['extras', 'publish', 'send'] : ['publish', 'extras', 'publish', 'send'];
}

/** The people of the last publish; where there was none, all who have an address and are still there. */
export function ticked(contacts: readonly Person[], content?: ZonePayload): TickedPerson[] {
  const { contactIds, contacts: published } = content ?? {};
  const addresses = published?.map(({ email = '' }) => email.toLowerCase());
  return contacts.flatMap(({ id: given, name, jobTitle, email, left }) => {
    const id = String(given).trim().slice(0, 80);
    const on = contactIds
      ? contactIds.map(String).includes(id)
      : addresses
        ? email !== '' && addresses.includes(email.toLowerCase())
        : email !== '' && !left;
    const person = { id, name: name.slice(0, 120), jobTitle: jobTitle.slice(0, 120), email: email.slice(0, 200), on };
    return id ? { ...person, ...(left && { left }) } : [];
  });
}
