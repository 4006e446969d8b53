import { rawLines } from '#core/shared/raw-lines.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import type { DealFields } from './deal-routes.ts';
import type { Opportunity } from './opportunity.ts';
import { isWon } from './stages.ts';

/** Whole words in any case, also those that end in an accented letter. */
const anyOf = (words: string): RegExp => new RegExp(String.raw`(?<!\p{L})(?:${words})(?!\p{L})`, 'giu');

/** Why deals are won and lost: each label, and the words that tell of it, also in German, French and Danish. */
export const reasonWords: readonly (readonly [label: string, words: RegExp])[] = [
  [
    'Price',
    anyOf(rawLines`
      pric(?:e[sd]?|ing)|costs?|expensive|cheaper|discount(?:s|ed)?|(?:zu )?teuer|teurer|\p{L}*preise?s?|kosten|günstiger?|billiger|rabatt|
      ch(?:er|ers|ère|ères)|prix|coûts?|remise|dyrt?|dyrere|billigere|prise[nr]
    `),
  ],
  ['Budget', anyOf('budgets?|funding|funds|kein geld|finanzierung|financement|finansiering')],
  [
    'Product fit',
    anyOf(rawLines`
      features?|functionality|fit|integrations?|requirements?|capabilit(?:y|ies)|funktion(?:en|alität|sumfang)?|anforderung(?:en)?|
      schnittstellen?|fonctionnalités?|besoins?|funktioner
    `),
  ],
  ['Competition', anyOf(String.raw`competit\w+|incumbent|rival|wettbewerb\p{L}*|mitbewerb\p{L}*|konkurren\p{L}*|concurren(?:ts?|ce|tiel)`)],
  [
    'Timing',
    anyOf(rawLines`
      timing|postponed?|delayed|deadline|next (?:year|quarter)|zeitpunkt|verschoben|zu spät|lieferzeit(?:en)?|nächste[ns]? (?:jahr|quartal)|
      délais?|reportée?|trop tard|l['’]année prochaine|udskudt|udsat|for sent|næste år
    `),
  ],
  [
    'Relationship',
    anyOf('relationship|champion|sponsor|trust(?:ed)?|referral|beziehung|vertrauen|empfehlung|confiance|recommandation|tillid|anbefaling'),
  ],
  [
    'No decision',
    anyOf(
      'no decision|status quo|went (?:dark|quiet)|do nothing|keine entscheidung|eingeschlafen|pas de décision|sans suite|ingen beslutning',
    ),
  ],
  ['Engagement', anyOf(String.raw`meetings?|repl(?:y|ies)|engage\w*|responsive`)],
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
