import { unaccented } from '#core/shared/searched.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { _domainBrand, domOf } from '#core/shared/domain.ts';
import { companies, partnerIndex } from '#book/companies/server/door.ts';
import { websiteOf } from '#book/records/shared/website.ts';

const squashed = (text: string): string => unaccented(text).replace(/[^a-z0-9]/g, '');
/** Shorter names begin too many others. */
const shortest = 4;

/** The account whose site a page is on, or whose name is the site's own, written as one word. */
export async function _clipMatchCompany({ store, use }: App, url: string): Promise<string | undefined> {
  const host = domOf(url).replace(/:\d+$/, '');
  if (!host) return undefined;
  const index = await use(companies).index();
  const root = _domainBrand(host).dom;
  // Where many firms have a page on one site, neither the site nor its name tells whose a page is.
  const isShared = websiteOf({ url }) !== domOf(url);
  const company = index.at(url) ?? (isShared ? undefined : (index.at(host) ?? index.at(root)));
  const partners = company || isShared ? undefined : await partnerIndex(store);
  const known = company ?? partners?.at(host) ?? partners?.at(root);
  const word = squashed(root.split('.')[0] ?? '');
  if (known || isShared || word.length < shortest) return known;
  // "Müller & Sons" has its site at muellersons.de.
  const words = [word, word.replace(/([aou])e/g, '$1')].filter(({ length }) => length >= shortest);
  const isMeant = (own: string): boolean => own.length >= shortest && words.some((one) => own.startsWith(one) || one.startsWith(own));
  let found: string | undefined;
  await eachInSteps(index.names(), (name) => {
    if (found !== undefined || name[0] !== word[0]) return;
    if (isMeant(squashed(name)) || (name.includes(' and ') && isMeant(squashed(name.replaceAll(' and ', ' '))))) found = name;
  });
  return found && index.named(found);
}
