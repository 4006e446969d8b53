import { Parser } from 'htmlparser2';
import { pageUpTo } from '#core/server/outbound/body-up-to.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import { lookFromFacts } from './from-facts.ts';
import { factsOfStyles, mostRules, rules } from './styles.ts';

export type Get = (url: string, init: RequestInit) => Promise<Response>;
export interface Fetched {
  ok: boolean;
  status: number;
  text: string;
  url: string;
  error?: string;
}

const mostSheets = 8;
const mostInline = 300;
const ownNetwork = /^(localhost$|(127|10|0|192\.168|169\.254|172\.(1[6-9]|2\d|3[01]))\.|\[)|\.(local|internal|localhost|test)$/;

/** A public web address in its normal form, else empty. This reads the text alone; the fetch checks where a name leads. */
export function okUrl(address: string): string {
  const url = URL.parse(/^https?:\/\//i.test(address.trim()) ? address.trim() : `https://${address.trim()}`);
  return url?.hostname.includes('.') && !ownNetwork.test(url.hostname) ? url.href : '';
}

/** One GET, of which at most `cap` is read; it never throws. */
export async function getText(fetch: Get, url: string, cap: number, ms = 9000): Promise<Fetched> {
  try {
    const headers = { 'user-agent': 'Mozilla/5.0 (compatible; zovira)', accept: 'text/html,text/css,*/*' };
    const response = await fetch(url, { headers, redirect: 'follow', signal: AbortSignal.timeout(ms) });
    const { ok, status } = response;
    if (ok) return { ok, status, text: await pageUpTo(response, cap), url: response.url || url };
    await response.body?.cancel();
    return { ok, status, text: '', url };
  } catch (error) {
    return { ok: false, status: 0, text: '', url, error: reasonOf(error).slice(0, 120) };
  }
}

/** What a page's markup holds of its look. */
async function readMarkup({ text, url }: Fetched): Promise<{ css: string; sheets: string[]; title: string; logo: string }> {
  const [inline, sheets] = [[] as string[], new Set<string>()];
  let [inside, css, title, siteName, logo, icon] = ['', '', '', '', '', ''];
  const resolved = (address = ''): string => (address && URL.parse(address, url)?.href) || '';
  const parser = new Parser({
    onopentag(tag, { style = '', rel = '', as = '', href, src, alt, class: names, property, content = '', 'data-src': later }) {
      inside = tag === 'title' && title ? '' : tag;
      if (/^[^"']{4,400}$/.test(style) && inline.length < mostInline) inline.push(`.inline${inline.length}{${style}}`);
      if (tag === 'meta' && property === 'og:site_name') siteName ||= content;
      // Until it is in view, a picture may have a blank one in its place.
      if (tag === 'img' && /logo/i.test(`${src} ${alt} ${names}`))
        logo ||= [later, src].map(resolved).find((url) => url.startsWith('https:')) ?? '';
      if (tag !== 'link') return;
      if (/\bicon\b/i.test(rel)) icon ||= resolved(href);
      const sheet = (/stylesheet/i.test(rel) || /^style/i.test(as)) && /^https?:/.test(resolved(href)) && okUrl(resolved(href));
      if (sheet && new URL(sheet).hostname !== 'fonts.googleapis.com') sheets.add(sheet);
    },
    ontext(words) {
      if (inside === 'style') css += words;
      if (inside === 'title') title += words;
    },
    onclosetag(tag) {
      if (tag === 'style') css += '\n';
      inside = '';
    },
  });
  for (let at = 0; at < text.length; at += 50_000) {
    parser.write(text.slice(at, at + 50_000));
    await pause();
  }
  parser.end();
  return { css: css + inline.join('\n'), sheets: [...sheets], title: siteName || title, logo: logo || icon };
}

/** The look of a public website, still to be cleaned. Sheets that don't come are left out. */
export async function readSite(address: string, { fetch }: { fetch: Get }): Promise<{ ok: true; look: object } | Refused> {
  const url = okUrl(address);
  if (!url) return { ok: false, error: 'That is not a public web address.' };
  const page = await getText(fetch, url, 2_000_000);
  if (!page.ok) return { ok: false, error: `The site did not answer${page.status ? ` (HTTP ${page.status})` : ''}.` };
  const { css, sheets, ...named } = await readMarkup(page);
  const fetched = await Promise.all(sheets.slice(0, mostSheets).map((sheet) => getText(fetch, sheet, 1_500_000, 8000)));
  const came = fetched.filter(({ ok }) => ok);
  let found = await rules(css);
  for (const { text } of came) if (found.length < mostRules) found = found.concat(await rules(text)).slice(0, mostRules);
  const seen = {
    rules: found.length,
    sheets: came.length,
    sheetsFound: sheets.length,
    thin: found.length < 40,
    ...(found.length === mostRules && { error: `Stopped after ${mostRules} style rules.` }),
  };
  return { ok: true, look: { ...lookFromFacts({ ...(await factsOfStyles(found)), ...named }, page.url), seen } };
}
