import { firstText } from '#book/records/shared/first-text.ts';
import type { Opportunity } from './opportunity.ts';

const told = [
  'budget',
  'need',
  'timeline',
  'champion',
  'accessToPower',
  'decisionProcess',
  'competition',
  'risks',
  'objections',
  'nextSteps',
];

/** On one line, and no longer than this. */
export function inShort(text: unknown, length: number): string {
  return [text ?? ''].flat().join('; ').replace(/\s+/g, ' ').trim().slice(0, length);
}

/** A deal as the material of a report: how it is rated, and what its seller knows about it. */
export function dealLines(deal: Opportunity, rating?: { letter: string; score: number; note?: string }): string {
  const amount = firstText(deal, 'amount', 'value');
  const head = [
    `- ${deal.name || 'Opportunity'}`,
    `stage: ${deal.stage || 'n/a'}`,
    amount && `amount: ${amount}`,
    rating && `rating: ${rating.letter} (${rating.score}/100)`,
  ];
  const known = (key: string, length: number): string => inShort((deal.dealSummary as Record<string, unknown> | undefined)?.[key], length);
  const rivals = known('competition', 200);
  const under = [
    rating?.note,
    ...told.map((key) => known(key, 300) && `${key}: ${known(key, 300)}`),
    rivals &&
      `>> Competitors on this deal: ${rivals}. The competitive section must answer each of them by name with a specific positioning counter; a generic paragraph that does not name them is a failure.`,
  ];
  return [head.filter(Boolean).join(' | '), ...under.filter(Boolean)].join('\n  ');
}
