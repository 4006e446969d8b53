import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { imageReply, noImage } from '#core/server/image-reply.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import type { Company } from '../shared/company.ts';
import { companyLogo } from '../shared/logo.ts';
import { accountWith } from './account.ts';

/** A site that gave no icon, or was out of reach, is asked again after so long. */
const againMs = 86_400_000;
const patienceMs = 6000;
const largest = { page: 256 * 1024, picture: 2 * 1024 ** 2, stored: 200 * 1024 };
const mostPictures = 4;
const side = 256;

/** The icons that a page names, the ones made for large tiles first, then those that every site may have. */
async function iconsOf(page: string, pageUrl: string): Promise<string[]> {
  const { Parser } = await import('htmlparser2');
  const named: { url: string; worth: number }[] = [];
  const onopentag = (tag: string, { rel = '', href = '', sizes = '' }: Record<string, string>): void => {
    const url = tag === 'link' && /(?:^|\s)(?:apple-touch-icon(?:-precomposed)?|icon)(?:\s|$)/i.test(rel) && URL.parse(href, pageUrl);
    if (url)
      named.push({
        url: url.href,
        worth: /apple/i.test(rel) ? 1000 : Number.parseInt(sizes, 10) || (/\.svg$/i.test(url.pathname) ? 999 : 0),
      });
  };
  new Parser({ onopentag }).end(page);
  const usual = ['/apple-touch-icon.png', '/favicon.ico'].map((path) => new URL(path, pageUrl).href);
  return [...new Set([...named.toSorted((a, b) => b.worth - a.worth).map(({ url }) => url), ...usual])];
}

/** A picture as a data address; empty for what is none. Old icon files, which can't be made smaller, stay as they are. */
async function asLogo(bytes: Buffer): Promise<string> {
  const isOldIcon = bytes.subarray(0, 4).equals(Buffer.from([0, 0, 1, 0]));
  if (isOldIcon) return bytes.length > largest.stored ? '' : `data:image/x-icon;base64,${bytes.toString('base64')}`;
  const { default: sharp } = await import('sharp');
  const small = sharp(bytes).resize({ width: side, height: side, fit: 'inside', withoutEnlargement: true });
  return `data:image/png;base64,${(await small.png().timeout({ seconds: 8 }).toBuffer()).toString('base64')}`;
}

/** The icon that a website shows for itself; empty when it has none. */
async function siteLogo(app: App, domain: string): Promise<string> {
  const get = (url: string): Promise<Response> =>
    app.fetch('The logo of a company, from its website', url, { outside: true, signal: AbortSignal.timeout(patienceMs) });
  const page = await get(`https://${domain}/`);
  const icons = await iconsOf((await bodyUpTo(page, largest.page)).toString(), page.url || `https://${domain}/`);
  for (const url of icons.slice(0, mostPictures)) {
    const logo = await get(url)
      .then(async (picture) => (picture.ok ? asLogo(await bodyUpTo(picture, largest.picture)) : ''))
      .catch(() => '');
    if (logo) return logo;
  }
  return '';
}

/** A page on Facebook has Facebook's icon. */
const siteOf = ({ companyUrl, url }: Company): string => ownDomain(companyUrl) || ownDomain(url);

/** Whether the site may have a logo that the account lacks: it has none, or one of a site that it has left. One by hand stays. */
function wantsLogo(account: Company, now: number): boolean {
  const { companyLogo: logo, companyLogoFrom, companyLogoDomain, companyLogoTriedAt, companyLogoTriedDomain } = account;
  const site = siteOf(account);
  if (!site.includes('.') || (logo && (companyLogoFrom === 'user' || companyLogoDomain === site))) return false;
  if (logo && companyLogoFrom !== 'site' && companyLogoTriedDomain !== '') return false;
  return companyLogoTriedDomain !== site || !(now - Date.parse(companyLogoTriedAt ?? '') < againMs);
}

async function fetchLogo(app: App, id: string): Promise<void> {
  const { type, record: account } = accountWith(app.store, id) ?? {};
  if (!type || !account || !wantsLogo(account, app.now())) return;
  const [site, before] = [siteOf(account), account.companyLogo];
  // Noted first, so that two windows ask the site once.
  const tried = { companyLogoTriedAt: new Date(app.now()).toISOString(), companyLogoTriedDomain: site };
  await app.store.patch(type, id, tried, { actor: 'system' });
  const logo = await siteLogo(app, site).catch((error: unknown) => {
    app.log(`[company] no logo from ${site}: ${reasonOf(error)}`);
    return '';
  });
  const now = app.store.get(type, id);
  // The user may have set a logo or another website meanwhile.
  if (!logo || !now || siteOf(now) !== site || now.companyLogo !== before) return;
  await app.store.patch(type, id, { companyLogo: logo, companyLogoFrom: 'site', companyLogoDomain: site }, { actor: 'system' });
}

export const answerCompanyLogo: Answered = answer(
  companyLogo,
  { id: z.string(), fetch: z.coerce.number().pipe(z.literal(1)).optional() },
  async ({ id, fetch }, app) => {
    if (fetch) await fetchLogo(app, id);
    const logo = accountWith(app.store, id)?.record.companyLogo ?? '';
    const [, type, body] = /^data:(image\/[\w.+-]+);base64,(.+)$/.exec(logo) ?? [];
    if (type && body) return imageReply(type, Buffer.from(body, 'base64'), 600);
    return /^https?:\/\/\S+$/i.test(logo) ? new Reply(302, { location: logo, 'cache-control': 'no-store' }, '') : noImage;
  },
);
