import { route, type Route } from '#core/shared/route.ts';

/** Has the desktop shell that started this server quit the whole app; refused where there is none. */
export const quitApp: Route<object, { ok: true }> = route('POST', '/api/quit-app');
/** Ends a server that runs without the desktop shell. */
export const shutdown: Route<object, { ok: true }> = route('POST', '/api/shutdown');
