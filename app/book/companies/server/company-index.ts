import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { memGuard } from '#core/server/perf/mem-guard.ts';
import type { Lite } from '#core/server/store.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { websiteOf } from '#book/records/shared/website.ts';
import { _coNameCanon, otherSpelling } from '../shared/company-name.ts';
import type { Company } from '../shared/company.ts';
import { mergedNames } from '../shared/merged-names.ts';
import type { CompanyIndex } from './door.ts';

/** What an account is known by. */
const fields = ['companyName', 'name', 'companyUrl', 'url', '_mergedNames'] as const;
type Row = Readonly<Lite<(typeof fields)[number]>>;

/** The first account that has each key. */
class Firsts {
  readonly ids = new LargeMap<string>();
  readonly keys: string[] = [];
  /** Of the keys that several accounts have: the accounts after the first. */
  readonly others = new Map<string, string[]>();

  all(key: string): string[] {
    const first = this.ids.get(key);
    return first ? [first, ...(this.others.get(key) ?? [])] : [];
  }

  add(key: string, id: string): void {
    if (!key) return;
    if (this.ids.has(key)) {
      const others = this.others.get(key);
      if (others) others.push(id);
      else this.others.set(key, [id]);
      return;
    }
    this.ids.set(key, id);
    this.keys.push(key);
  }
}

class Accounts {
  readonly byName = new Firsts();
  readonly bySite = new Firsts();
  /** By former names, and by their other spellings. Counts only where no account has the name now. */
  readonly byOtherName = new Firsts();

  add(company: { id: string }): void {
    const name = firstText(company, 'companyName', 'name');
    const [own, other] = [_coNameCanon(name), otherSpelling(name)];
    for (const key of new Set([...mergedNames(company).map(_coNameCanon), other])) if (key !== own) this.byOtherName.add(key, company.id);
    this.byName.add(own, company.id);
    this.bySite.add(websiteOf(company), company.id);
  }
}

const spelling = (name: string): string => comparableName(name.replace(/[.,]/g, ' '));

/** What one caller adds is its own: the others learn of it from the store. */
function viewOf(known: Accounts, recordOf: (id: string) => Company | null): CompanyIndex {
  const added = new Accounts();
  const allNamed = (name: string): string[] => {
    const { byName, byOtherName } = known;
    const [key, other] = [_coNameCanon(name), otherSpelling(name)];
    return [byName.all(key), byOtherName.all(key), byName.all(other), byOtherName.all(other)].find(({ length }) => length) ?? [];
  };
  /** The first two of several accounts: of a company that was split for work and for life, the one at work is meant. */
  const atWork = (ids: readonly string[]): readonly string[] => {
    if (ids.length < 2) return ids;
    const found: string[] = [];
    for (const id of ids) if (found.length < 2 && recordOf(id)?.space !== 'life') found.push(id);
    return found;
  };
  /** Of several, those that are called exactly so, where there are any: "Harlow GmbH" is not "Harlow Inc". */
  const meant = (name: string, ids: readonly string[]): readonly string[] => {
    const found = atWork(ids);
    if (found.length < 2) return found;
    const exact = atWork(ids.filter((id) => spelling(firstText(recordOf(id) ?? {}, 'companyName', 'name')) === spelling(name)));
    return exact.length ? exact : found;
  };
  const first = (by: 'byName' | 'bySite', key: string, name?: string): string | undefined => {
    const all = known[by].others.has(key) ? known[by].all(key) : [];
    return (name ? meant(name, all) : atWork(all))[0] ?? known[by].ids.get(key) ?? added[by].ids.get(key);
  };
  return {
    add: (company) => added.add(company),
    named: (name) => first('byName', _coNameCanon(name), name) ?? allNamed(name)[0],
    onlyNamed(name) {
      const [id, another] = meant(name, allNamed(name));
      return another ? undefined : id;
    },
    allNamed,
    allAt: (domain) => known.bySite.all(websiteOf({ url: domain })),
    at: (domain) => first('bySite', websiteOf({ url: domain })),
    names: () => known.byName.keys,
    sites: () => known.bySite.keys,
  };
}

/** Whether all accounts of `before` still stand in their places, with the names and websites that they had. */
async function hasOnlyGrown(before: readonly Row[], now: readonly Row[]): Promise<boolean> {
  let isSame = before.length <= now.length;
  let at = 0;
  await eachInSteps(isSame ? before : [], (was) => {
    const row = now[at++]!;
    return (isSame = row === was || (row.id === was.id && fields.every((field) => row[field] === was[field])));
  });
  return isSame;
}

/**
 * To put every name of a large book in its compared form takes a second, so the index is kept. New accounts are added
 * to it; only a changed name or website, or an account that went, has it made anew.
 */
export function makeCompanyIndex({ store, use }: App): () => Promise<CompanyIndex> {
  let kept: { rows: readonly Row[]; accounts: Accounts; usedAt: number } | undefined;
  let last: Promise<unknown> = Promise.resolve();
  use(memGuard).register('company index', undefined, (idleMs) => {
    if (kept && performance.now() - kept.usedAt >= idleMs) kept = undefined;
  });

  async function catchUp(): Promise<CompanyIndex> {
    const rows = await store.findLiteSoon('company', fields);
    const before = kept;
    const holds = before && (before.rows === rows || (await hasOnlyGrown(before.rows, rows)));
    const accounts = holds ? before.accounts : new Accounts();
    await eachInSteps(holds ? rows.slice(before.rows.length) : rows, (row) => accounts.add(row));
    kept = { rows, accounts, usedAt: performance.now() };
    return viewOf(accounts, (id) => store.get('company', id));
  }

  return () => {
    // One after another, or two would add the same accounts.
    const next = last.then(catchUp);
    last = next.then(
      () => {},
      () => {},
    );
    return next;
  };
}
