import { route, type Route } from '#core/shared/route.ts';

/** Whether the book holds anybody yet: a company, a person or a lead. */
export const bookState: Route<Record<never, never>, { ok: true; empty: boolean }> = route('GET', '/api/home/book-state');
