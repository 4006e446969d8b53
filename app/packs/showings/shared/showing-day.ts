import { route, type Route } from '#core/shared/route.ts';

/** Closes a day's page to new answers; those that came stay. */
export const unpublishDay: Route<{ id: string }, { ok: true }> = route('POST', '/api/showing-day/unpublish');
