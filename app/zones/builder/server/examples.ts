// Customer examples: their covers, the accounts that they are about, and the repair of a wrong website on those.
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { Refusal, refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { newId } from '#core/shared/records.ts';
import { holds } from '#core/shared/searched.ts';
import { companies } from '#book/companies/server/door.ts';
import type { Company } from '#book/companies/shared/company.ts';
import { pagePicture } from '#book/documents/server/door.ts';
import { heirs } from '#book/records/server/door.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { customers } from '#mail/filing/server/door.ts';
import { _deriveOrg, _ownMailDomains } from '#mail/mailbox/shared/own-mail.ts';
import { turns } from '#zones/hub/server/door.ts';
import { _isHomepage } from '#zones/hub/shared/links.ts';
import { exampleCover, listExamples, repairExamples, saveExample, type Story, type WrongSite } from '../shared/examples.ts';

const coverWidth = 640;
const patienceMs = 8000;
const largest = { page: 256 * 1024, picture: 8 * 1024 ** 2 };

/** A picture of any format as one that a page can carry. */
async function asCover(bytes: Uint8Array): Promise<string> {
  const { default: sharp } = await import('sharp');
  const small = sharp(bytes).resize({ width: coverWidth, height: coverWidth, fit: 'inside', withoutEnlargement: true });
  const jpeg = await small.flatten({ background: '#fff' }).jpeg({ quality: 70 }).timeout({ seconds: 8 }).toBuffer();
  return `data:image/jpeg;base64,${jpeg.toString('base64')}`;
}

/** The picture that a page offers for previews; empty when it offers none that can be read. */
async function ownPicture(app: App, url: string): Promise<string> {
  const get = (purpose: string, address: string): Promise<Response> =>
    app.fetch(purpose, address, { outside: true, signal: AbortSignal.timeout(patienceMs) });
  const page = await get('Reads the cover of a customer example', url);
  if (!page.ok) throw new Refusal(`Their page did not open (HTTP ${page.status}).`);
  const { Parser } = await import('htmlparser2');
  let found = '';
  new Parser({
    onopentag: (tag, { property, name, content = '' }) => void (tag === 'meta' && (property ?? name) === 'og:image' && (found ||= content)),
  }).end((await bodyUpTo(page, largest.page)).toString());
  const address = found && URL.parse(found, page.url || url);
  if (!address) return '';
  try {
    const picture = await get('Fetches the cover of a customer example', address.href);
    return picture.ok ? await asCover(await bodyUpTo(picture, largest.picture)) : '';
  } catch {
    return '';
  }
}

/** The domains that tell of the seller and of no customer. */
function ownDomains(app: App): ReadonlySet<string> {
  const config = app.loadConfig();
  return new Set([..._ownMailDomains(config), _deriveOrg(config).orgDomain].filter(Boolean));
}

function isOwn(domain: string, own: ReadonlySet<string>): boolean {
  return [...own].some((one) => domain === one || domain.endsWith(`.${one}`));
}

/** The customer's own website, where an example leads to it: neither the seller's nor that of a paper which wrote of them. */
function customersSite(url: string, name: string, own: ReadonlySet<string>): string {
  const address = wholeAddress(url.trim());
  const domain = domOf(address);
  if (!domain.includes('.') || isOwn(domain, own) || websiteOf({ url: address }) !== domain) return '';
  const [brand, called] = [_domainBrand(domain).brand, name].map((text) => comparable(text).replace(/[^\p{L}\p{N}]/gu, ''));
  return _isHomepage(address) || (brand && called?.includes(brand)) ? domain : '';
}

function storyOf({ headline = '', blurb = '', url = '', image = '', cta = '' }: Partial<Story>): Story {
  return { headline, blurb, url, image, cta };
}

const tells = ({ headline, blurb }: Story): boolean => (headline + blurb).trim() !== '';

/** An example that is only named yet leaves its account the story that another zone told. */
async function keepStory({ store }: App, account: Company, story: Story, example: Company['_customerExample']): Promise<void> {
  const { id, _customerStory: known } = account;
  await store.patch('company', id, { _customerStory: known && tells(known) && !tells(story) ? known : story, _customerExample: example });
}

async function linkExample(
  app: App,
  name: string,
  sent: Partial<Story>,
  markCustomer: boolean,
): Promise<NonNullable<typeof saveExample.answer>> {
  const index = await app.use(companies).index();
  const site = customersSite(sent.url ?? '', name, ownDomains(app));
  const known = app.store.get('company', (site && index.at(site)) || index.named(name) || '');
  const made = { id: newId('Comp-'), companyName: name, source: 'customer-example', ...(site && { companyUrl: `https://${site}` }) };
  const account = known ?? (await app.store.put('company', made));
  if (markCustomer) await app.use(customers)._aiSetAccountType(account, 'customer');
  await keepStory(app, account, storyOf(sent), known ? (known._customerExample ?? 'known') : 'made');
  return { ok: true, companyId: account.id, created: !known, name: displayName('company', account) };
}

const text = z.string().optional();
const story = { headline: text, blurb: text, url: text, image: text, cta: text };

export const answerExamples: Answered[] = [
  answer(exampleCover, { url: z.string().trim().min(1) }, async ({ url }, app) => {
    const address = wholeAddress(url);
    try {
      const image = await ownPicture(app, address);
      if (image) return { ok: true, image, source: 'og' as const };
    } catch (error) {
      const reason = reasonOf(error);
      const isSentence = error instanceof Refusal || reason.endsWith('is not a public web address');
      return { ok: true, note: isSentence ? reason : 'Their page could not be reached.' };
    }
    try {
      const shot = await app.use(pagePicture)(address, { width: 1280, height: 800 });
      return { ok: true, image: await asCover(shot), source: 'shot' as const };
    } catch (error) {
      app.log(`[zones] no picture of ${domOf(address)}: ${reasonOf(error)}`);
      return { ok: true, note: 'Their page offers no picture, and none could be taken of it.' };
    }
  }),
  answer(
    saveExample,
    { ...story, companyId: text, name: z.string().trim().optional(), markCustomer: z.boolean().optional() },
    async ({ companyId, name, markCustomer = false, ...sent }, app) => {
      if (!companyId) {
        if (!name) return refuse(400, 'A customer example needs the customer’s name.');
        // In turn, so that two rows of one customer make one account.
        return app.use(turns)('customer examples', () => linkExample(app, name, sent, markCustomer));
      }
      const account = app.store.get('company', companyId) ?? app.store.get('company', app.use(heirs)(companyId));
      if (!account) return refuse(404, 'That account is not on file any more.');
      await keepStory(app, account, storyOf(sent), account._customerExample ?? 'known');
      return { ok: true, companyId: account.id, created: false, name: displayName('company', account) };
    },
  ),
  answer(repairExamples, { dry: z.boolean().optional() }, async ({ dry = false }, app) => {
    const own = ownDomains(app);
    const accounts = await app.store.find('company', { _customerExample: 'made' });
    const fixed: WrongSite[] = [];
    for (const account of accounts) {
      const domain = domOf(account.companyUrl || account.url);
      if (!domain || !isOwn(domain, own)) continue;
      fixed.push({ name: displayName('company', account), domain, why: 'your own domain' });
      if (!dry) await app.store.patch('company', account.id, { companyUrl: '', url: '' });
    }
    return { ok: true, checked: accounts.length, fixed };
  }),
  answer(listExamples, { q: text }, async ({ q = '' }, app) => {
    const accounts = await app.store.findAny('company', { _customerExample: ['made', 'known'] });
    const examples = accounts.flatMap((account) => {
      const told = { companyId: account.id, name: displayName('company', account), ...storyOf(account._customerStory ?? {}) };
      return holds(`${told.name} ${told.headline}`, q.trim()) ? told : [];
    });
    return { ok: true, examples: examples.toSorted((a, b) => a.name.localeCompare(b.name)).slice(0, 50) };
  }),
];
