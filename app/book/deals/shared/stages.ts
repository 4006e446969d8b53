import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import type { Standing } from './deal-routes.ts';
import type { Opportunity, StageChange } from './opportunity.ts';

/** The way of a deal; the last two end it. */
export const OPP_STAGES: readonly string[] = [
  'Prospecting',
  'Qualified',
  'Proposal',
  'Negotiation',
  'Customer Commit',
  'Closed Won',
  'Closed Lost',
];

/** The stage that a text names or begins to name; empty where that is none, or more than one as with "closed". */
export function _oppStageOf(given: unknown): string {
  const words = String(given ?? '')
    .toLowerCase()
    .replace(/[^\p{L}]+/gu, ' ')
    .trim();
  if (/^(won|closed? won|win)$/.test(words)) return 'Closed Won';
  if (/^(lost|closed? lost|loss|dead)$/.test(words)) return 'Closed Lost';
  const begun = words ? OPP_STAGES.filter((stage) => stage.toLowerCase().startsWith(words)) : [];
  return begun.length > 1 && words.startsWith('c') ? '' : (begun[0] ?? '');
}

/** Over in any way, also in the words of other systems. A deal is open, won or lost, and nothing else. */
export function isClosed({ stage }: { stage?: unknown }): boolean {
  return /closed|won|lost|dead|cancel|disqualif/i.test(String(stage ?? ''));
}
export function isWon({ stage = '' }: Pick<Opportunity, 'stage'>): boolean {
  return /won/i.test(stage) && !/lost/i.test(stage);
}
export function isLost(deal: Pick<Opportunity, 'stage'>): boolean {
  return isClosed(deal) && !isWon(deal);
}
export function isOpen(deal: Pick<Opportunity, 'stage'>): boolean {
  return !isClosed(deal);
}

/** How a deal ended; empty while it is open. */
export function _oppOutcome(deal: Pick<Opportunity, 'stage'>): 'won' | 'lost' | '' {
  return isOpen(deal) ? '' : isWon(deal) ? 'won' : 'lost';
}

/** A deal without a stage stands in the first. */
export function stageName({ stage }: { stage?: unknown }): string {
  return String(stage ?? '').trim() || 'Prospecting';
}

/** The two stages that nothing leads out of: a deal in one of them is locked. */
export function isClosing(stage: unknown): boolean {
  return /^closed\s*(won|lost)$/i.test(String(stage ?? '').trim());
}

/** Whether a change to one field of any record closes a deal: nothing leads back, so each way of making it asks first. */
export function closesDeal(type: string, field: string, from: unknown, to: unknown): boolean {
  return type === 'opportunity' && field === 'stage' && isClosing(to) && !isClosing(from);
}

/** Why a closed deal keeps its stage. */
export const staysClosed = (deal: { stage?: unknown }): string =>
  `${stageName(deal)} deals can’t be reopened. Delete the record if it was a mistake.`;

/** A stage as the list spells it, however it was typed; one of another system's stays as it is. */
export function spelledStage(given: unknown): string {
  const [typed, named] = [String(given ?? '').trim(), _oppStageOf(given)];
  const isMeant = isClosing(named) || named.toLowerCase() === typed.toLowerCase();
  return isMeant && named ? named : typed || 'Prospecting';
}

interface Closing {
  closeDate?: unknown;
  stageEnteredAt?: unknown;
  closedDay?: unknown;
}

/** The day on which a deal counts as closed: its close date when that is earlier than the day its stage began, else that day. */
export function _closedDayOf({ closeDate, stageEnteredAt, closedDay }: Closing): string {
  const days = [closeDate, closedDay || stageEnteredAt].map((time) => _cfDayOf(String(time ?? ''))).filter(Boolean);
  return days.toSorted()[0] ?? '';
}

/** The day that lists show with a deal: when it closed, else when it is to close. */
export function listedCloseDay(record: object): string {
  const deal: Closing & { stage?: unknown } = record;
  const forecast = String(deal.closeDate ?? '');
  return isClosing(deal.stage) ? _closedDayOf(deal) : _cfDayOf(forecast) || forecast.slice(0, 10);
}

/** The moves of a deal, the first one first. */
export function historyOf({ stageHistory }: Pick<Opportunity, 'stageHistory'>): StageChange[] {
  if (typeof stageHistory !== 'string') return stageHistory ?? [];
  try {
    return [JSON.parse(stageHistory)].flat() as StageChange[];
  } catch {
    return [];
  }
}

/** Where a deal stood before a move that can be taken back; what is closed stays so. An empty time takes back what the move wrote there. */
export function stoodBefore(before: Opportunity, stage: string | undefined): Standing | undefined {
  const { stage: left = '', stageEnteredAt = '' } = before;
  return isClosing(stage) || stage === before.stage ? undefined : { stage: left, stageEnteredAt, stageHistory: historyOf(before) };
}

/** How often a deal was closed, as far as its moves tell. */
function closingsOf(deal: Pick<Opportunity, 'stage' | 'stageHistory'>): number {
  const moves = historyOf(deal);
  return [moves[0]?.from, ...moves.map(({ stage }) => stage)].filter(isClosing).length || Number(isClosing(deal.stage));
}

/**
 * A deal's moves with those that a colleague made since then, whose stage did not hold. Of a deal that was closed, the closing
 * is the last; one that is merged into another had a story of its own.
 */
export function withMoves(own: unknown, theirs: unknown, since: number): StageChange[] {
  const [known, others] = [own, theirs].map((stageHistory) => historyOf({ stageHistory } as Opportunity)) as [StageChange[], StageChange[]];
  const isNew = ({ stage, at }: StageChange): boolean =>
    Date.parse(at) > since && !isClosing(stage) && known.every((one) => one.at !== at || one.stage !== stage);
  const news = since > 0 && !known.some(({ stage }) => isClosing(stage)) ? others.filter(isNew) : [];
  if (!news.length) return known;
  const moves = [...known, ...news].toSorted((a, b) => Date.parse(a.at) - Date.parse(b.at));
  return moves.map((move, at) => (at && move.from ? { ...move, from: moves[at - 1]!.stage } : move));
}

/** Whether a deal is closed, and whoever wrote its other state had not heard of that: nothing leads back, so the closing holds. */
export function isClosedUnheard(deal: Partial<Opportunity>, other: Partial<Opportunity>): boolean {
  const [closed, open] = [deal, other].map(({ stage = '', stageHistory }) => ({ stage, stageHistory }));
  return isClosing(deal.stage) && !isClosing(other.stage) && closingsOf(closed!) > closingsOf(open!);
}

const ways: readonly (readonly [word: RegExp, share: number])[] = [
  [/won/i, 1],
  [/lost/i, 0],
  [/commit/i, 0.93],
  [/negotiat/i, 0.85],
  [/proposal/i, 0.65],
  [/qualif/i, 0.42],
  [/prospect/i, 0.15],
];

/** How much of the way to a win lies behind a deal in this stage, from 0 to 1. */
export function _stageProgress(stage = ''): { p: number; won: boolean; lost: boolean; commit: boolean } {
  const p = ways.find(([word]) => word.test(stage))?.[1] ?? 0.25;
  return { p, won: isWon({ stage }), lost: isLost({ stage }), commit: /commit/i.test(stage) };
}
