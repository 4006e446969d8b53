import type { BaseRecord } from '#core/shared/records.ts';
import type { DealFields } from './deal-routes.ts';
import type { Opportunity } from './opportunity.ts';
import { isWon } from './stages.ts';

/** Why deals are won and lost: each label, and the words that tell of it in a close review. */
export const reasonWords: readonly (readonly [label: string, words: RegExp])[] = [
  ['Price', /\b(?:pric(?:e[sd]?|ing)|costs?|expensive|cheaper|discount(?:s|ed)?)\b/gi],
  ['Budget', /\b(?:budgets?|funding|funds)\b/gi],
  ['Product fit', /\b(?:features?|functionality|fit|integrations?|requirements?|capabilit(?:y|ies))\b/gi],
  ['Competition', /\b(?:competit\w+|incumbent|rival)\b/gi],
  ['Timing', /\b(?:timing|postponed?|delayed|deadline|next (?:year|quarter))\b/gi],
  ['Relationship', /\b(?:relationship|champion|sponsor|trust(?:ed)?|referral)\b/gi],
  ['No decision', /\b(?:no decision|status quo|went (?:dark|quiet)|do nothing)\b/gi],
  ['Engagement', /\b(?:meetings?|repl(?:y|ies)|engage\w*|responsive)\b/gi],
];

/** What somebody who closes a deal picks from. */
export const REASONS: readonly string[] = [...reasonWords.map(([label]) => label), 'Other'];

/** The reason as the list spells it; empty for what is none of them. */
export function clean(value: unknown): string {
  const wanted = String(value ?? '')
    .trim()
    .slice(0, 80)
    .toLowerCase();
  return REASONS.find((reason) => reason.toLowerCase() === wanted) ?? '';
}

/** A reason from the list, the seller's own words, or both. */
export interface GivenReason {
  picked: string;
  words: string;
}

/** The fields of a deal that carry a reason for closing it in this stage. */
export function _oppReasonFields(stage: string, reason: GivenReason | string): DealFields {
  const { picked, words } = typeof reason === 'string' ? { picked: clean(reason), words: reason.trim() } : reason;
  if (!picked && !words) return {};
  return { [isWon({ stage }) ? 'wonReason' : 'lostReason']: words || picked, ...(picked && { closeReason: picked }) };
}

/** Why a closed deal closed: in the seller's words, else as they picked it. */
export function saidOf(deal: Pick<Opportunity, 'stage' | 'wonReason' | 'lostReason' | 'closeReason'>): string {
  return (isWon(deal) ? deal.wonReason : deal.lostReason) || deal.closeReason || '';
}

/** What can be said of a closed deal from the records alone. */
export interface CloseReview extends BaseRecord {
  oppId: string;
  outcome: 'won' | 'lost';
  openedAt: string;
  closedAt: string;
  cycleDays: number;
  meetings: number;
  /** Mails to the account, and the answers that people wrote; older reviews lack them. */
  mailsSent?: number;
  replies?: number;
  /** How many wrote who are not among the account's people. */
  othersWrote?: number;
  /** How many of the account's people took part, and how many it has. */
  contactsEngaged: number;
  contactsOnAccount: number;
  /** Why it was won or lost, in words. */
  narrative: string;
  competition: string;
  product: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    close_review: CloseReview;
  }
}
export const reviewIdOf = (oppId: string): string => `Review-${oppId}`;
