import { route, type Route } from '#core/shared/route.ts';

type Made = { ok: true; key: string };
/** The keys of the snippets that the user puts on a website. `rotate` makes a new one and retires the old at once. */
export const makeKey: Record<'beacon' | 'form', Route<{ rotate: boolean }, Made>> = {
  beacon: route('POST', '/api/site/beacon'),
  form: route('POST', '/api/leads/form'),
};
/** What the user pastes into their site; empty for what has no key yet. */
export const siteSnippets: Route<object, { ok: true; beacon: string; form: string }> = route('GET', '/api/site/snippets');
export const pullLeads: Route<object, { ok: true; landed: number }> = route('POST', '/api/leads/pull');
