import type { Done } from '#book/records/shared/record-routes.ts';
import { route, type Route } from '#core/shared/route.ts';

/** Makes this install's key for forms that send leads; with `rotate`, a new one in the place of the old. */
export const leadForm: Route<{ rotate: boolean }, Done> = route('POST', '/api/leads/form');
