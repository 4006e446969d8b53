import { route, type Route } from '#core/shared/route.ts';

/** Brings a desktop application to the front, starting it when it doesn't run. */
export const openApp: Route<{ name: string }, { ok: true }> = route('POST', '/api/apps/open');
/** The icon of a desktop application, as an image. */
export const appIcon: Route<{ name: string }, unknown> = route('GET', '/api/apps/icon');
/** The icon of a web site, as an image. */
export const favicon: Route<{ u: string }, unknown> = route('GET', '/api/favicon');
