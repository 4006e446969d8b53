// The team's deals: those on file here, and those that only a colleague's journal tells of.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { amountOf } from '#book/deals/shared/money.ts';
import { accountOf, type Opportunity } from '#book/deals/shared/opportunity.ts';
import { historyOf, OPP_STAGES } from '#book/deals/shared/stages.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { recordSync } from '#team/sync/server/door.ts';
import type { TeamEntry } from '#team/sync/shared/journal.ts';
import { _TS_LOST, _TS_WON, _tsCollapseJournalDeals, _tsWonAt, type DealEvent } from '../../shared/forecast.ts';
import type { People, Rep } from '../roster.ts';
import type { Accounts } from './accounts.ts';
import { ms, text } from './values.ts';

/** A deal, whichever of the two it is known from. */
export interface TeamDeal {
  rep: Rep;
  /** Empty for one that is known from a journal alone. */
  oppId: string;
  company: string;
  companyId: string;
  name: string;
  amount: number;
  stage: string;
  createdAt: number;
  closeDate: string;
  /** When it was won or lost. */
  closedAt: number;
  outcome: 'won' | 'lost' | 'open';
  moves: { at: number; from: string; to: string }[];
}

const rankOf = (stage: string): number => OPP_STAGES.findIndex((each) => each.toLowerCase() === stage.toLowerCase());
/** Further on the way, without being over. */
export function isAdvance({ from, to }: { from: string; to: string }): boolean {
  if (_TS_WON(to) || _TS_LOST(to) || !from) return false;
  const [before, after] = [rankOf(from), rankOf(to)];
  return before < 0 || after < 0 || after > before;
}

async function ownDeals({ store }: App, people: People, accounts: Accounts): Promise<TeamDeal[]> {
  const fields = [
    'name',
    'title',
    'company',
    'companyId',
    'partnerId',
    'amount',
    'stage',
    'owner',
    'closeDate',
    'stageHistory',
    'stageEnteredAt',
    'closedDay',
  ] as const;
  const more = [
    'closedAt',
    'wonAt',
    'lostAt',
    'oppCreated',
    'startedAt',
    'createdAt',
    'updatedAt',
    'syncedFromInstall',
    'createdBy',
    '_pendingConfirm',
  ] as const;
  const deals: TeamDeal[] = [];
  await eachInSteps(await store.findLiteSoon('opportunity', [...fields, ...more]), (row) => {
    const deal = row as unknown as Opportunity;
    const account = accountOf(deal);
    if (row._pendingConfirm || !accounts.isWork(account) || !accounts.isTold(row)) return;
    const rep = people.ofRecord(row);
    if (!rep) return;
    const stage = text(row.stage);
    const history = historyOf(deal);
    const outcome = _TS_WON(stage) ? 'won' : _TS_LOST(stage) ? 'lost' : 'open';
    deals.push({
      rep,
      oppId: row.id,
      company: accounts.nameOf(account) || text(row.company),
      companyId: account,
      name: displayName('opportunity', deal),
      amount: amountOf(deal),
      stage,
      createdAt: ms(row.oppCreated || row.startedAt || row.createdAt),
      closeDate: _cfDayOf(text(row.closeDate)),
      closedAt: outcome === 'open' ? 0 : (_tsWonAt(deal) ?? 0),
      outcome,
      // A deal that was made here begins with the stage that it was made in; of one that was brought in, the first entry is a move.
      moves: history.flatMap(({ stage: to, at, from: left }, place) => {
        const from = left ?? history[place - 1]?.stage;
        return from ? { at: ms(at), from, to } : [];
      }),
    });
  });
  return deals;
}

const dealKey = (company: string, name: string): string => `${company.trim().toLowerCase()}\n${name.trim().toLowerCase()}`;

/** Whether a deal of the feed is known from its record: it is on file here, or was deleted. */
type IsKnown = (oppId: string, company: string, name: string) => boolean;

async function knownDeals({ store, use }: App, local: readonly TeamDeal[]): Promise<IsKnown> {
  const names = new Set<string>();
  await eachInSteps(local, ({ company, name }) => void names.add(dealKey(company, name)));
  const isOnRecord = (id: string): boolean =>
    Boolean(store.get('opportunity', id) ?? use(recordSync).clockGet('opportunity', id)?.deletedAt);
  return (id, company, name) => names.has(dealKey(company, name)) || (id !== '' && isOnRecord(id));
}

/** The deals of the feed that are not on file here. Whoever moves one and whatever it is called by then, it is one deal, and its maker's. */
function feedDeals(entries: readonly TeamEntry[], people: People, isKnown: IsKnown, accounts: Accounts): TeamDeal[] {
  const reps = new Map<string, Rep>();
  const moved = entries.filter(({ kind }) => kind === 'opp_new' || kind === 'stage_change');
  const keyOf = ({ payload, installId, entityRef: { company = '', name = '' } }: TeamEntry): string =>
    text(payload['oppId']) || `${installId}\n${dealKey(company, name)}`;
  const events = [...Map.groupBy(moved, keyOf).values()].flatMap((own): DealEvent[] => {
    const [first, last] = [own.find(({ kind }) => kind === 'opp_new') ?? own[0]!, own.at(-1)!];
    const { installId, authorEmail } = first;
    const { name = '', company = '' } = last.entityRef;
    const rep = people.ofEntry(first);
    if (!rep || isKnown(text(last.payload['oppId']), company, name)) return [];
    reps.set(installId, rep);
    return own.map(({ kind, payload, t, eid }) => {
      const amount = amountOf(payload as Pick<Opportunity, 'amount'>);
      const event = { installId, company, name, at: t, amount, rep: rep.name, repEmail: authorEmail, eid };
      return kind === 'opp_new'
        ? { ...event, kind: 'new', stage: text(payload['stage']) }
        : { ...event, kind: 'move', to: text(payload['to']), stage: text(payload['from']) };
    });
  });
  const byDeal = Map.groupBy(events, ({ installId, company, name }) => `${installId}\n${dealKey(company, name)}`);
  return _tsCollapseJournalDeals(events).map((deal) => {
    const own = byDeal.get(`${deal.installId}\n${dealKey(deal.company, deal.name)}`) ?? [];
    const outcome = deal.kind === 'won' || deal.kind === 'lost' ? deal.kind : 'open';
    return {
      rep: reps.get(deal.installId)!,
      oppId: '',
      company: deal.company,
      companyId: accounts.idOf(deal.company),
      name: deal.name,
      amount: deal.amount,
      stage: deal.stage,
      createdAt: own.find(({ kind }) => kind === 'new')?.at ?? 0,
      closeDate: '',
      closedAt: outcome === 'open' ? 0 : deal.at,
      outcome,
      moves: own.flatMap(({ kind, at, stage = '', to = '' }) => (kind === 'new' ? [] : [{ at, from: stage, to }])),
    };
  });
}

export async function teamDeals(app: App, feed: readonly TeamEntry[], people: People, accounts: Accounts): Promise<TeamDeal[]> {
  const local = await ownDeals(app, people, accounts);
  return feed.length ? [...local, ...feedDeals(feed, people, await knownDeals(app, local), accounts)] : local;
}
