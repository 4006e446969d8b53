import { route, type Route } from '#core/shared/route.ts';

/** Registers the key that signs tracked links, and brings in what readers opened. */
export const trackingSync: Route<object, { ok: true; updated: number }> = route('GET', '/api/tracking/sync');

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

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Tracking is on unless this is false. */
    trackOpens: boolean;
    /** Signs the links of tracked mail: 64 hexadecimal digits. */
    trackLinkKey: string;
  }
}
