import type { Refused } from '#core/shared/route.ts';

export type Strategy = 'mobile' | 'desktop';

/** How fast and how well made a website is. What the audit did not measure is null. */
export interface SiteAudit {
  ok: true;
  /** The address at which the audit ended. */
  url: string;
  strategy: Strategy;
  backend: string;
  ranAt: string;
  /** From 0 to 100. */
  scores: Record<keyof typeof categories, number | null>;
  vitals: Record<keyof typeof audits, number | null>;
}
export type AuditFailed = Refused & { url?: string; strategy?: Strategy };

export interface LighthouseResult {
  finalUrl?: string;
  finalDisplayedUrl?: string;
  runtimeError?: { code?: string; message?: string };
  categories?: Record<string, { score?: number | null }>;
  audits?: Record<string, { numericValue?: number }>;
}

const categories = { performance: 'performance', accessibility: 'accessibility', bestPractices: 'best-practices', seo: 'seo' };
const audits = {
  lcp: 'largest-contentful-paint',
  cls: 'cumulative-layout-shift',
  tbt: 'total-blocking-time',
  fcp: 'first-contentful-paint',
  ttfb: 'server-response-time',
  speedIndex: 'speed-index',
  interactive: 'interactive',
};

export function measuredIn(result: LighthouseResult): Pick<SiteAudit, 'scores' | 'vitals'> {
  const each = <Key extends string>(names: Record<Key, string>, read: (name: string) => number | null): Record<Key, number | null> =>
    Object.fromEntries(Object.entries<string>(names).map(([key, name]) => [key, read(name)])) as Record<Key, number | null>;
  const percent = (score?: number | null): number | null => (typeof score === 'number' ? Math.round(score * 100) : null);
  return {
    scores: each(categories, (name) => percent(result.categories?.[name]?.score)),
    vitals: each(audits, (name) => result.audits?.[name]?.numericValue ?? null),
  };
}

/** An address as people paste it, made fit for an audit. */
export function cleanSiteUrl(siteUrl: unknown): { ok: true; url: string } | (Refused & { url: string }) {
  const bare = String(siteUrl ?? '').replace(/[\s\p{Cc}\u200B-\u200D]/gu, '');
  if (!bare) return { ok: false, error: 'empty url', url: '' };
  const url = /^https?:\/\//i.test(bare) ? bare : `https://${bare}`;
  return URL.canParse(url) ? { ok: true, url } : { ok: false, error: `invalid url after cleanup: ${url}`, url };
}

/** Why a PageSpeed run failed, in a sentence. */
export function psiReason(status: number, data: { error?: { message?: string } } | undefined, url: string): string {
  const said = (data?.error?.message ?? '').replace(/\s+/g, ' ').trim();
  const site = url || 'that address';
  const check = 'Check the website on the account.';
  if (status === 429 || /quota|rate limit/i.test(said)) return 'Lighthouse is at its limit with Google for now. Try again later.';
  if (/(FAILED|ERRORED)_DOCUMENT_REQUEST|DNS_FAILURE|NO_FCP|net::ERR/i.test(said))
    return `Google could not load ${site} to test it. ${check}`;
  if (status >= 500 || /unable to process request/i.test(said))
    return `Google could not test ${site} just now. Some large sites refuse to be tested; for any other, try again in a few minutes.`;
  if (status === 400) return said ? `Google would not test ${site}: ${said.slice(0, 180)}` : `Google would not test ${site}. ${check}`;
  if (status === 401 || status === 403)
    return `The Lighthouse audit is not available for this sign-in right now${said && ` (${said.slice(0, 120)})`}.`;
  return `Lighthouse did not finish (${status || 'no answer'})${said && `: ${said.slice(0, 180)}`}.`;
}

/** Why a page was not tested although the test ended: a dead site has a result too, with no score in it. Empty where it was. */
export function notTested({ runtimeError }: LighthouseResult, url: string): string {
  const { code = '', message = '' } = runtimeError ?? {};
  return message && psiReason(0, { error: { message: `${code} ${message}` } }, url);
}
