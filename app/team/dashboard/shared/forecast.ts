// How much of an open deal a forecast counts, and when a deal was won.
import { _closedDayOf, historyOf, isLost, isWon } from '#book/deals/shared/stages.ts';
import * as fiscal from '#book/deals/shared/fiscal-quarters.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';

/** Per cent, by a word of the stage's name. */
export type Weights = Record<string, number>;
export const usualWeights: Readonly<Weights> = {
  prospecting: 10,
  qualified: 25,
  proposal: 50,
  negotiation: 70,
  'customer commit': 90,
};

/** The manager's own weights over the usual ones, each held between 0 and 100. */
export function weightsFrom(stored: Weights = {}): Weights {
  const within = (value: unknown): number => Math.min(100, Math.max(0, Number(value) || 0));
  return Object.fromEntries(Object.entries({ ...usualWeights, ...stored }).map(([key, value]) => [key, within(value)]));
}

export const _TS_WON = (stage: string): boolean => isWon({ stage });
export const _TS_LOST = (stage: string): boolean => isLost({ stage });

/** A stage that goes by a name of its own counts as the middle one. */
export function _tsStageWeight(stage: string, weights: Weights): number {
  if (_TS_WON(stage)) return 100;
  if (_TS_LOST(stage)) return 0;
  const name = stage.trim().toLowerCase();
  const key = Object.keys(weights).find((word) => name.includes(word));
  const sorted = Object.values(weights).toSorted((a, b) => a - b);
  return (key === undefined ? sorted[Math.floor(sorted.length / 2)] : weights[key]) ?? 25;
}

/** A deal counts when it was won, and not when it was last edited; nothing for one without a readable date. */
export function _tsWonAt(
  deal: Pick<Opportunity, 'stageHistory' | 'closeDate' | 'stageEnteredAt' | 'closedDay' | 'updatedAt' | 'createdAt'>,
): number | undefined {
  const day = _closedDayOf(deal);
  if (day) return new Date(`${day}T12:00`).getTime();
  const moved = historyOf(deal).findLast((change) => change?.stage && _TS_WON(change.stage) && Date.parse(change.at))?.at;
  return [moved, deal.closeDate, deal.updatedAt, deal.createdAt].map((time) => Date.parse(String(time ?? ''))).find((time) => time > 0);
}

export interface FiscalYear {
  /** The year it is named for. */
  fy: number;
  fyStart: number;
  quarters: { q: number; since: number; until: number; label: string }[];
}

export function _tsFiscalQuarters(month: number, day: number, moment: number = Date.now()): FiscalYear {
  const from = { month, day };
  let first = fiscal.of(moment, from);
  while (first.q > 1) first = fiscal.before(first, from);
  const all = [first];
  while (all.length < 4) all.push(fiscal.of(all.at(-1)!.end + 1, from));
  return {
    fy: first.fy,
    fyStart: first.start,
    quarters: all.map(({ q, start, end }) => ({ q, since: start, until: end, label: `Q${q}` })),
  };
}

/** One movement of a rep's deal, as their journal tells it. */
export interface DealEvent {
  installId: string;
  company: string;
  name: string;
  /** `new` for one that was made, anything else for a move. */
  kind: string;
  to?: string;
  stage?: string;
  at: number;
  amount?: number;
  rep: string;
  repEmail: string;
  eid: string;
}
export interface CollapsedDeal extends Pick<DealEvent, 'rep' | 'repEmail' | 'installId' | 'eid' | 'company' | 'name' | 'at'> {
  amount: number;
  /** Where it ended up. */
  stage: string;
  moves: number;
  isNew: boolean;
  kind: 'won' | 'lost' | 'new' | 'open';
}

/** One row a deal, which stands where its latest event left it. */
export function _tsCollapseJournalDeals(events: readonly DealEvent[]): CollapsedDeal[] {
  const deals = new Map<string, CollapsedDeal>();
  for (const event of events) {
    const { installId, company, name, kind, to, at, amount = 0, rep, repEmail, eid } = event;
    const key = [installId, company.toLowerCase(), name.toLowerCase()].join('\n');
    const isNew = kind === 'new';
    const known = deals.get(key);
    if (!known) {
      const stage = to || event.stage || '';
      deals.set(key, { rep, repEmail, installId, eid, company, name, amount, stage, at, moves: Number(!isNew), isNew, kind: 'open' });
      continue;
    }
    known.isNew ||= isNew;
    known.moves += Number(!isNew);
    known.amount ||= amount;
    if (at >= known.at) Object.assign(known, { at, stage: to || known.stage });
  }
  for (const deal of deals.values()) {
    deal.kind = /won/i.test(deal.stage) ? 'won' : /lost/i.test(deal.stage) ? 'lost' : deal.isNew && !deal.moves ? 'new' : 'open';
  }
  return [...deals.values()];
}
