import { route, type Route } from '#core/shared/route.ts';

/** What the company sign-in connects already. Answered by the organization's sign-in, where the app has one. */
export const ssoStatus: Route<object, { mailOn?: boolean; googleEmail?: string; email?: string }> = route('GET', '/api/sso/status');
