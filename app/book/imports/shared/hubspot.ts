import { route, type Route } from '#core/shared/route.ts';

export const hubspotKinds = ['companies', 'contacts', 'deals'] as const;
export type HubspotKind = (typeof hubspotKinds)[number];
/** What a run made, and what it found on file and left as it was. `cut`: HubSpot has more than one run reads. */
export type HubspotReport = { [Kind in HubspotKind]: { created: number; matched: number; cut?: boolean } };

/** Tries the saved token. */
export const hubspotTest: Route<object, { ok: true }> = route('GET', '/api/hubspot/test');
/** Answers when the import is done. */
export const hubspotImport: Route<{ what: { [Kind in HubspotKind]?: boolean } }, { ok: true; report: HubspotReport }> = route(
  'POST',
  '/api/hubspot/import',
);
