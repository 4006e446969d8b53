import { route, type Route } from '#core/shared/route.ts';

/** Where a company lives: on the user's work side, the personal one, or both; empty lets the app decide by its mail. */
export type Side = 'work' | 'life' | 'both' | '';
export const setSide: Route<{ companyId: string; space: Side }, { ok: true }> = route('POST', '/api/company/space');
