import { route, type Route } from '#core/shared/route.ts';

/** Where the user lets the app into a Gmail mailbox, by a Google client of the user's own. */
export const gmailAuthUrl: Route<object, { ok: true; url: string }> = route('GET', '/api/gmail/auth-url');

/** Where Google sends the browser back to. */
export const gmailCallback: Route<{ code?: string | undefined; state?: string | undefined }, never> = route('GET', '/api/gmail/callback');
