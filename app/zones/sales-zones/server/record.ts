// A rep's track record, gathered from the book for a manager's page.
import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { deals } from '#book/deals/server/door.ts';
import { reviewIdOf } from '#book/deals/shared/close-reason.ts';
import { accountOf, type Opportunity } from '#book/deals/shared/opportunity.ts';
import { isClosed, isOpen } from '#book/deals/shared/stages.ts';
import { isKeptToTeam } from '#book/notes/shared/note.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import { wall } from '#mail/filing/server/door.ts';
import { _tsFiscalStart } from '#team/dashboard/server/door.ts';
import { keptAccounts } from '#team/sync/server/door.ts';
import type { SalesRecord, Sender } from '#zones/hub/shared/work.ts';
import type { AccountFacts, Composing } from '#zones/work-zones/server/door.ts';
import { besideMeetings } from '#zones/work-zones/shared/meetings.ts';
import { kpisOf } from '#zones/work-zones/shared/rules.ts';
import { byAccount, clean as cleanMonths, monthsOf } from '../shared/activity.ts';
import {
  applyPicked,
  applySaid,
  applyWhys,
  cleanReads,
  cleanTalks,
  cleanWhy,
  readsOf,
  talksOf,
  whysOf,
  type StoredRead,
} from '../shared/analysis.ts';
import { apply as applyReports, cleanKey, cleanReports, MAX_REPORTS } from '../shared/reports.ts';
import { forecastOf, quartersOf, type Record_ } from '../shared/review.ts';

/** Within the bounds of a page, and without the ids that joined its parts. */
export function pageRecord({ deals, reports, acts, reads, talks, ...record }: Record_): SalesRecord {
  return {
    ...record,
    deals: deals.map(({ name, account = '', amount, at, won, q, rp, picked, ...whys }) => ({
      name,
      account,
      amount,
      at,
      won,
      q,
      ...cleanWhy(whys),
      ...(picked && { picked }),
      ...(cleanKey(rp) && { rp: cleanKey(rp) }),
    })),
    ...(reports && { reports: cleanReports(reports) }),
    ...(acts && { acts: cleanMonths(acts) }),
    ...(reads && { reads: cleanReads(reads) }),
    ...(talks && { talks: cleanTalks(talks) }),
  };
}

const fields = [
  'companyId',
  'partnerId',
  'name',
  'title',
  'amount',
  'stage',
  'stageHistory',
  'closeDate',
  'closedAt',
  'wonAt',
  'lostAt',
  'stageEnteredAt',
  'closedDay',
  'updatedAt',
  'owner',
  'syncedFromInstall',
  'closeReason',
  'wonReason',
  'lostReason',
  'forecastCategory',
  '_pendingConfirm',
  'teamSyncOff',
] as const;

async function ownDeals({ store, use }: App): Promise<Opportunity[]> {
  const [isOwn, sideOf, kept] = [await use(deals).ownDeals(), await use(wall)._wallSideMap(), await keptAccounts({ store })];
  const isPrivate = (deal: Opportunity): boolean => {
    const account = accountOf(deal);
    return Boolean(deal.teamSyncOff) || kept.has(account) || sideOf(account) === 'life';
  };
  const own: Opportunity[] = [];
  await eachInSteps(
    await store.findLiteSoon('opportunity', fields),
    (row) =>
      void (isOwn(row) && !isUnderReview(row) && !isPrivate(row as unknown as Opportunity) && own.push(row as unknown as Opportunity)),
  );
  return own;
}

/** The whole records of the newest closed deals, until enough of them have a report. */
async function withReports({ store }: App, record: Record_): Promise<Opportunity[]> {
  const found: Opportunity[] = [];
  for (const { id } of record.deals.slice(0, 60)) {
    await pause();
    const deal = store.get('opportunity', id);
    if (deal?.dealReport) found.push(deal);
    if (found.length === 2 * MAX_REPORTS) break;
  }
  return found;
}

const mostClosed = 100;

/** What was done for a deal still counts once it is closed, when its account may leave the page. */
async function factsOfClosed(own: readonly Opportunity[], { deals: closed }: Record_, page: Composing): Promise<Map<string, AccountFacts>> {
  const accountAt = new Map(own.map(({ id, companyId }) => [id, companyId]));
  const shown = new Set(page.accounts.map(({ cid }) => cid));
  const left = new Set(closed.flatMap(({ id }) => accountAt.get(id) || []).filter((cid) => !shown.has(cid)));
  const found = new Map<string, AccountFacts>();
  for (const cid of [...left].slice(0, mostClosed)) {
    await pause();
    const facts = await page.factsOf(cid);
    if (facts) found.set(cid, facts);
  }
  return found;
}

/** A rep answers for their own deals, also where colleagues have some at the same account, or took one over. */
function figuresOf(
  own: readonly Opportunity[],
  { accounts, now }: Composing,
  { quarters = [] }: Record_,
  forecast: NonNullable<Sender['forecast']>,
): Sender['kpis'] {
  const ids = new Set(own.map(({ id }) => id));
  const facts = new Map(
    accounts.map(({ cid, facts: { opps, ...rest } }) => [cid, { ...rest, opps: opps.filter(({ id }) => ids.has(id)) }]),
  );
  const sum = <Row>(rows: readonly Row[], field: keyof Row): number => rows.reduce((total, row) => total + Number(row[field]), 0);
  return {
    ...kpisOf(accounts, facts, now),
    openDeals: sum(forecast, 'deals'),
    pipeline: sum(forecast, 'amount'),
    won: sum(quarters, 'won'),
    wonAmount: sum(quarters, 'wonAmount'),
    lost: sum(quarters, 'lost'),
  };
}

export async function recordOf(app: App, page: Composing): Promise<Pick<Sender, 'record' | 'forecast' | 'kpis'>> {
  const { accounts, now, zone } = page;
  const { store, loadConfig, use } = app;
  const { quotaAmount: amount, quotaPeriod: period } = loadConfig();
  const from = use(_tsFiscalStart)() ?? null;
  const own = await ownDeals(app);
  const closedAccounts = own.filter(isClosed).map(({ companyId = '' }) => companyId);
  const names = new Map(
    store
      .findLiteIds('company', ['companyName', 'name'], [...new Set(closedAccounts)])
      .map((company) => [company.id, firstText(company, 'companyName', 'name')]),
  );
  const record = quartersOf(own, { amount, period }, now, (id) => names.get(id) ?? '', 0, from);
  const ids = record.deals.map(({ id }) => id);
  applyWhys(record, whysOf(store.findLeanIds('close_review', ids.map(reviewIdOf))));
  applyPicked(applySaid(record, own), own);
  applyReports(record, await withReports(app, record));

  const facts = [
    ...accounts.map(({ cid, name, facts: known }) => ({ ...known, name, cid })),
    ...[...(await factsOfClosed(own, record, page))].map(([cid, known]) => ({ ...known, name: names.get(cid) ?? '', cid })),
  ];
  record.acts = monthsOf(facts.map((one) => ({ ...one, calls: besideMeetings(one.calls, one.meetings) })));
  record.reads = readsOf(store.getAll('ai_read') as readonly StoredRead[], from);
  const evaluations = byAccount(
    facts.flatMap(({ notes }) => notes.filter((note) => zone.includeInternal || !isKeptToTeam(note))),
    facts.flatMap(({ contacts }) => contacts),
  );
  // What was said in a meeting stands in its call.
  record.talks = talksOf(
    facts.map(({ cid, name, calls, meetings }) => ({ name, evals: evaluations.get(cid) ?? [], calls, meetings })),
    now,
  );
  const forecast = forecastOf(own.filter(isOpen), now, from);
  return { record: pageRecord(record), forecast, kpis: figuresOf(own, page, record, forecast) };
}
