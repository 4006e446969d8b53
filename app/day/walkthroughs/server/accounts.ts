/** The accounts with what hangs on them, counted once for each state of the book. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, service, type Answered, type Provided, type Service } from '#core/server/feature.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import { isOpen } from '#book/deals/shared/stages.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { wall } from '#mail/filing/server/door.ts';
import { anyTok, coIndustry, coState, inState, mapAccounts, type Option } from '../shared/accounts.ts';

/** An account with a name. */
export interface AccountFacts {
  id: string;
  name: string;
  industry: string;
  state: string;
  people: number;
  hotPeople: number;
  openDeals: number;
}
export interface Accounts {
  all: readonly AccountFacts[];
  byId: Pick<ReadonlyMap<string, AccountFacts>, 'get' | 'has'>;
  /** Companies, those without a name included. */
  total: number;
  industries: Option[];
  states: Option[];
}
export const accounts: Service<() => Promise<Accounts>> = service('accounts with their counts');

const mostOptions = 14;
const companyFields = [
  'companyName',
  'name',
  'title',
  'label',
  'companyIndustry',
  'industry',
  'companyState',
  'state',
  '_pendingConfirm',
] as const;

function counter(): { add(id: unknown): void; of(id: string): number } {
  const counts = new LargeMap<number>();
  return {
    add: (id) => void (id && counts.set(String(id), (counts.get(String(id)) ?? 0) + 1)),
    of: (id) => counts.get(id) ?? 0,
  };
}

/** The most common values; equal ones keep the order in which they were met. */
function commonest(values: ReadonlyMap<string, number>): Option[] {
  return [...values]
    .map(([k, n]) => ({ k, n }))
    .toSorted((a, b) => b.n - a.n)
    .slice(0, mostOptions);
}

async function readAccounts({ store, use }: App): Promise<Accounts> {
  const [people, hotPeople, openDeals] = [counter(), counter(), counter()];
  await eachInSteps(await store.findLiteSoon('contact', ['companyId', 'hot', '_pendingConfirm']), (contact) => {
    if (isUnderReview(contact)) return;
    people.add(contact.companyId);
    if (contact.hot) hotPeople.add(contact.companyId);
  });
  await eachInSteps(await store.findLiteSoon('opportunity', ['companyId', 'stage', '_pendingConfirm']), (deal) => {
    if (!isUnderReview(deal) && isOpen({ stage: String(deal.stage ?? '') })) openDeals.add(deal.companyId);
  });
  const all: AccountFacts[] = [];
  const byId = new LargeMap<AccountFacts>();
  const [industries, states] = [new Map<string, number>(), new Map<string, number>()];
  const stored = await store.findLiteSoon('company', companyFields);
  // The places of the user's own life are no accounts.
  const companies = (await use(wall)._wallFilter('company', stored)).filter((company) => !isUnderReview(company));
  await eachInSteps(companies, (company) => {
    const { id } = company;
    const [name, industry, state] = [displayName('company', company), coIndustry(company), coState(company)];
    if (industry) industries.set(industry, (industries.get(industry) ?? 0) + 1);
    if (state) states.set(state, (states.get(state) ?? 0) + 1);
    if (!name) return;
    const account = { id, name, industry, state, people: people.of(id), hotPeople: hotPeople.of(id), openDeals: openDeals.of(id) };
    all.push(account);
    byId.set(id, account);
  });
  return { all, byId, total: companies.length, industries: commonest(industries), states: commonest(states) };
}

export const accountsService: Provided = provide(accounts, (app) =>
  keptBy(
    app,
    'accounts with their counts',
    () =>
      [...(['company', 'contact', 'opportunity'] as const).map((table) => app.store.tableVersion(table)), app.use(wall).version()].join(
        '.',
      ),
    () => readAccounts(app),
  ),
);

interface Slice {
  label(q: string): string;
  keeps(account: AccountFacts, q: string): boolean;
}
const everything: Slice = { label: () => 'All accounts', keeps: () => true };
const slices = new Map<string, Slice>([
  ['hot', { label: () => 'Accounts with hot people', keeps: ({ hotPeople }) => hotPeople > 0 }],
  ['deals', { label: () => 'Accounts with an open deal', keeps: ({ openDeals }) => openDeals > 0 }],
  ['industry', { label: (q) => q || 'By industry', keeps: ({ industry }, q) => anyTok(industry, q) }],
  ['state', { label: (q) => q.toUpperCase() || 'By state', keeps: ({ state }, q) => inState(state, q) }],
  ['nocontacts', { label: () => 'Accounts with nobody in them yet', keeps: ({ people }) => people === 0 }],
]);

export const answerMapAccounts: Answered = answer(
  mapAccounts,
  { pick: z.string().optional(), q: z.string().optional() },
  async ({ pick = '', q: typed = '' }, app) => {
    const q = typed.trim();
    const { all, total, industries, states } = await app.use(accounts)();
    const { label, keeps } = slices.get(pick) ?? everything;
    const ids: string[] = [];
    await eachInSteps(all, (account) => {
      if (keeps(account, q)) ids.push(account.id);
    });
    return { ok: true, pick: pick || 'all', label: label(q), count: ids.length, total, ids, options: { industries, states } };
  },
);
