import { route, type Route } from '#core/shared/route.ts';

/** The logo of an account; `fetch` looks for a new one on its website first. */
export const companyLogo: Route<{ id: string; fetch?: 1 }, unknown> = route('GET', '/api/company/logo');
