import { getDomain } from 'tldts';
import { domOf } from '#core/shared/domain.ts';
import { LargeMap } from '#core/server/large-map.ts';
import type { Lite, Store } from '#core/server/store.ts';
import { isFreeMail } from '../../shared/free-mail.ts';

export interface BucketEntry {
  name: string;
  url: string;
  isPartner: boolean;
}
export interface NamedBucket {
  /** In lower case. */
  name: string;
  id: string;
}

/** What tells the company of a mail; the buckets are companies first, then partners. */
export interface CompanyMaps {
  byId: LargeMap<BucketEntry>;
  domainMap: LargeMap<string>;
  /** Bucket names by their first word, so that a subject is compared with few of them. */
  nameList: Map<string, NamedBucket[]>;
  /** Every bucket of a site domain. */
  domainAll: LargeMap<string[]>;
  /** The bucket for each side of the wall, where two records stand for one brand. */
  domainSide: Map<string, { work?: string; life?: string }>;
}

export const companyFields = ['companyName', 'name', 'companyUrl', 'url', 'website', 'space', 'isPartner'] as const;
const partnerFields = ['name', 'url', 'website', 'space'] as const;
type Row = Lite<(typeof companyFields)[number]>;

/** Sites where firms have a page of their own: their domain says nothing of the firm. */
const directories = new Set(
  'facebook.com linkedin.com instagram.com twitter.com x.com youtube.com google.com yelp.com sites.google.com'.split(' '),
);
const shortestName = 5;

const firstWord = (text: string): string => /[\p{L}\p{N}]+/u.exec(text)?.[0] ?? '';

/** In steps: a large book has a hundred thousand companies. */
export async function makeCompanyMaps(store: Store): Promise<CompanyMaps> {
  const maps: CompanyMaps = {
    byId: new LargeMap(),
    domainMap: new LargeMap(),
    nameList: new Map(),
    domainAll: new LargeMap(),
    domainSide: new Map(),
  };
  for (const [type, fields] of [
    ['company', companyFields],
    ['partner', partnerFields],
  ] as const) {
    await store.eachLite(type, fields, (row: Row) => addBucket(maps, row, type === 'partner' || Boolean(row.isPartner)));
  }
  return maps;
}

function addBucket(maps: CompanyMaps, row: Row, isPartner: boolean): void {
  const name = String(row.companyName || row.name || '').trim();
  const url = String(row.companyUrl || row.url || row.website || '');
  maps.byId.set(row.id, { name, url, isPartner });
  addName(maps.nameList, name.toLowerCase(), row.id);
  const site = domOf(url);
  if (site.includes('.') && !directories.has(site) && !isFreeMail(site)) addSite(maps, site, row);
}

function addName(names: CompanyMaps['nameList'], name: string, id: string): void {
  if (name.length < shortestName) return;
  const word = firstWord(name);
  const alike = names.get(word);
  if (alike) alike.push({ name, id });
  else names.set(word, [{ name, id }]);
}

function addSite({ byId, domainMap, domainAll, domainSide }: CompanyMaps, site: string, { id, space }: Row): void {
  for (const domain of new Set([site, getDomain(site, { allowPrivateDomains: true }) ?? site])) {
    const holder = byId.get(domainMap.get(domain) ?? '');
    const isBelow = holder && domOf(holder.url) !== domain;
    // The company whose site is the domain itself comes before one whose site is a page below it.
    if (!holder || (isBelow && site === domain)) domainMap.set(domain, id);
    const all = domainAll.get(domain);
    if (all) all.push(id);
    else domainAll.set(domain, [id]);
    if (space === 'work' || space === 'life') domainSide.set(domain, { [space]: id, ...domainSide.get(domain) });
  }
}
