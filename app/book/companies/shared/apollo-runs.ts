import { route, type Route } from '#core/shared/route.ts';

/** Asks Apollo about every contact of an account; each match spends credits. `enriched` counts those that changed. */
export const enrichContacts: Route<{ companyId: string }, { ok: true; enriched: number; total: number }> = route(
  'POST',
  '/api/apollo/contacts-enrich',
);
/** Whether Apollo takes a key that was typed; an empty one stands for the saved key. */
export const testApolloKey: Route<{ key: string }, { ok: true }> = route('POST', '/api/apollo/health');
