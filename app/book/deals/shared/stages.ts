import type { Opportunity } from './opportunity.ts';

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

export function isWon({ stage = '' }: Pick<Opportunity, 'stage'>): boolean {
  return /won/i.test(stage);
}
export function isLost({ stage = '' }: Pick<Opportunity, 'stage'>): boolean {
  return /lost/i.test(stage);
}
export function isOpen(deal: Pick<Opportunity, 'stage'>): boolean {
  return !isWon(deal) && !isLost(deal) && !/^closed/i.test(deal.stage ?? '');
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
  return { p, won: isWon({ stage }), lost: !isWon({ stage }) && isLost({ stage }), commit: /commit/i.test(stage) };
}
