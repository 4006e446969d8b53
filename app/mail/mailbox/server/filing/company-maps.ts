import { getDomain } from 'tldts';
import type { AnyRecord } from '#core/shared/records.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { isTouched, type Follower } from '#core/server/perf/table-watch.ts';
import type { Store } from '#core/server/store.ts';
import { withoutLegalForm } from '#book/companies/shared/company-name.ts';
import { ownDomain } from '#book/records/shared/website.ts';
import { isFirms } from '../../shared/free-mail.ts';
import { TextSum } from './text-sum.ts';

export interface BucketEntry {
  name: string;
  url: string;
  isPartner: boolean;
  space: unknown;
  /** Its place among all buckets. */
  at: number;
}
export interface NamedBucket {
  /** As subjects call it, in lower case. */
  name: string;
  /** As it is on file: it begins with that name. */
  written: string;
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
  /** The same for maps that say the same. */
  sum: TextSum;
}

export const companyFields = ['companyName', 'name', 'companyUrl', 'url', 'website', 'space', 'isPartner'] as const;
const partnerFields = ['name', 'url', 'website', 'space'] as const;
type Row = { id: string } & { readonly [Field in (typeof companyFields)[number]]?: unknown };

const shortestName = 5;

export const firstWord = (text: string): string => /[\p{L}\p{N}]+/u.exec(text)?.[0] ?? '';
const nameOf = ({ companyName, name }: Row): string => String(companyName || name || '').trim();
const urlOf = ({ companyUrl, url, website }: Row): string => String(companyUrl || url || website || '');

/** The domains by which a web address tells of its bucket. */
function domainsOf(url: string): string[] {
  const site = ownDomain(url);
  if (!isFirms(site)) return [];
  return [...new Set([site, getDomain(site, { allowPrivateDomains: true }) ?? site])];
}

/** What subjects call a company, in lower case: few write the "Inc." after it. Empty where that is too short to tell. */
function calledIn(written: string): string {
  const [name = ''] = [withoutLegalForm(written), written].filter((one) => one.length >= shortestName);
  return name.toLowerCase();
}

/** By what the subjects, in lower case, and the addresses of mails name a company or partner. */
export function marksOf(record: AnyRecord): { name: string; domains: string[] } {
  return { name: calledIn(nameOf(record)), domains: domainsOf(urlOf(record)) };
}

/** A large book has a hundred thousand companies: they are read once, in steps, and each write is taken in. */
export function companyMaps(store: Store): Follower<CompanyMaps> {
  const maps: CompanyMaps = {
    byId: new LargeMap(),
    domainMap: new LargeMap(),
    nameList: new Map(),
    domainAll: new LargeMap(),
    domainSide: new Map(),
    sum: new TextSum(),
  };
  const { byId, domainMap, nameList, domainAll, domainSide, sum } = maps;
  /** Partners come after all companies. */
  const next = { company: 0, partner: 2 ** 29 };
  const placeOf = (id: string): number => byId.get(id)?.at ?? 0;

  function keep(row: Row, type: keyof typeof next): BucketEntry {
    const isPartner = type === 'partner' || Boolean(row.isPartner);
    const at = byId.get(row.id)?.at ?? (next[type] += 1);
    const entry = { name: nameOf(row), url: urlOf(row), isPartner, space: row.space, at };
    byId.set(row.id, entry);
    return entry;
  }
  function addName(written: string, id: string): void {
    const name = calledIn(written);
    if (!name) return;
    const word = firstWord(name);
    const alike = nameList.get(word);
    if (!alike) return void nameList.set(word, [{ name, written, id }]);
    // Of names that are equally long the first one counts.
    const before = alike.findLastIndex((one) => placeOf(one.id) < placeOf(id));
    alike.splice(before + 1, 0, { name, written, id });
  }
  function dropName(name: string, id: string): void {
    const alike = nameList.get(firstWord(name)) ?? [];
    const at = alike.findIndex((one) => one.id === id);
    if (at >= 0) alike.splice(at, 1);
  }

  /** Works out whose a domain is, from all that have it, in their order. */
  function settleDomain(domain: string, ids: readonly string[]): void {
    domainMap.delete(domain);
    domainSide.delete(domain);
    if (ids.length) domainAll.set(domain, [...ids]);
    else domainAll.delete(domain);
    for (const id of ids) addSite(domain, id);
  }
  function addSite(domain: string, id: string): void {
    const { url, space } = byId.get(id)!;
    const holder = byId.get(domainMap.get(domain) ?? '');
    const isBelow = holder && ownDomain(holder.url) !== domain;
    // The company whose site is the domain itself comes before one whose site is a page below it.
    if (!holder || (isBelow && ownDomain(url) === domain)) domainMap.set(domain, id);
    if (space === 'work' || space === 'life') domainSide.set(domain, { [space]: id, ...domainSide.get(domain) });
  }

  const lineOfBucket = (id: string, { name, isPartner }: BucketEntry): string => `${id}\t${name}\t${isPartner}`;
  const lineOfDomain = (domain: string, ids: readonly string[]): string =>
    [domain, domainMap.get(domain), ...ids, JSON.stringify(domainSide.get(domain))].join('\t');
  function count(times: 1 | -1, id: string, domains: Iterable<string>): void {
    const entry = byId.get(id);
    if (entry) sum.add(lineOfBucket(id, entry), times);
    for (const domain of domains) {
      const ids = domainAll.get(domain);
      if (ids) sum.add(lineOfDomain(domain, ids), times);
    }
  }

  function bucketNow(id: string): BucketEntry | undefined {
    const [partner] = store.findLiteIds('partner', partnerFields, [id]);
    if (partner) return keep(partner, 'partner');
    const [company] = store.findLiteIds('company', companyFields, [id]);
    return company && keep(company, 'company');
  }
  async function readAll(type: keyof typeof next, fields: readonly (keyof Row)[]): Promise<void> {
    await store.eachLite(type, fields, (row: Row) => {
      const { name, url } = keep(row, type);
      addName(name, row.id);
      for (const domain of domainsOf(url)) {
        const all = domainAll.get(domain);
        if (all) all.push(row.id);
        else domainAll.set(domain, [row.id]);
        addSite(domain, row.id);
      }
    });
  }
  return {
    async read() {
      await readAll('company', companyFields);
      await readAll('partner', partnerFields);
      await eachInSteps(byId, ([id, entry]) => sum.add(lineOfBucket(id, entry)));
      await eachInSteps(domainAll, ([domain, ids]) => sum.add(lineOfDomain(domain, ids)));
      return maps;
    },
    follow(write) {
      if (!isTouched(write, companyFields)) return;
      const { id } = write.record;
      const known = byId.get(id);
      const marks = [write.previous, write.record, known && { id, ...known }].flatMap((record) => (record ? marksOf(record) : []));
      const domains = new Set(marks.flatMap((one) => one.domains));
      count(-1, id, domains);
      for (const { name } of marks) dropName(name, id);
      const now = bucketNow(id);
      if (now) addName(now.name, id);
      for (const domain of domains) {
        const others = (domainAll.get(domain) ?? []).filter((one) => one !== id);
        const isHere = now && domainsOf(now.url).includes(domain);
        settleDomain(domain, isHere ? [...others, id].sort((a, b) => placeOf(a) - placeOf(b)) : others);
      }
      if (!now) byId.delete(id);
      count(1, id, domains);
    },
  };
}
