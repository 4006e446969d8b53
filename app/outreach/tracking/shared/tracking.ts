import { route, type Route } from '#core/shared/route.ts';
import type { EmailTrack } from './track.ts';

/** Registers the key that signs tracked links, and brings in what readers opened. */
export const trackingSync: Route<object, { ok: true; updated: number }> = route('GET', '/api/tracking/sync');

/** The newest first. */
export const trackingList: Route<{ contactId?: string | undefined }, { ok: true; rows: EmailTrack[] }> = route('GET', '/api/tracking/list');

/** Prepares a body as a send would, for a mail that the user sends from another program. */
export const trackingMint: Route<{ to: string[]; subject: string; html: string; via: string }, { ok: true; html: string }> = route(
  'POST',
  '/api/tracking/mint',
);

export type TrackedType = 'contact' | 'company' | 'lead';
/** How many of the tracked mails to a record's people went out, were opened by a person or by a machine alone, and had a click. */
export interface TrackingSummary {
  sends: number;
  opens: number;
  opensSuspect: number;
  clicks: number;
}
export const trackingSummary: Route<{ entityType: TrackedType; entityId: string }, { ok: true } & TrackingSummary> = route(
  'GET',
  '/api/tracking/summary',
);

/** With which an install's mails were tracked. */
export interface TrackingKeys {
  secret: string;
  key: string;
}
/** Those of a lost computer that this one replaces, and up to when it had heard of its readers, in milliseconds. */
export interface HandedTracking extends TrackingKeys {
  since: number;
}

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    handedTracking: HandedTracking[];
    /** Tracking is on unless this is false. */
    trackOpens: boolean;
    /** Signs the links of tracked mail: 64 hexadecimal digits. */
    trackLinkKey: string;
    /** Proves to the tracking service that the figures are this install's. */
    trackSecret: string;
    /** Mail gets an unsubscribe footer unless this is false. */
    unsubEnabled: boolean;
    /** The footer's first sentence, in the user's own words. */
    unsubText: string;
  }
}
