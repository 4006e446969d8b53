import { route, type Route } from '#core/shared/route.ts';

/** Registers the key that signs tracked links, and brings in what readers opened. */
export const trackingSync: Route<object, { ok: true; updated: number }> = route('GET', '/api/tracking/sync');

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Tracking is on unless this is false. */
    trackOpens: boolean;
    /** Signs the links of tracked mail: 64 hexadecimal digits. */
    trackLinkKey: string;
  }
}
