import { route, type Route } from '#core/shared/route.ts';

/** What a company's own pages and mail records say of it; a part that could not be read is absent. */
export interface SiteText {
  ok: true;
  /** The homepage. */
  url: string;
  siteText?: string;
  careersText?: string;
  /** Who handles its mail. */
  mxProvider?: string;
  mxHosts?: string[];
}
export const siteText: Route<{ companyId: string }, SiteText> = route('GET', '/api/company/site-text');

/** Whether a website answers, and lets another page show it in a frame. */
export const siteFraming: Route<{ url: string }, { ok: true; allowed: boolean }> = route('GET', '/api/site-framing');
