import { route, type Route } from '#core/shared/route.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { _powerTier } from '#outreach/engagement/shared/ratings.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import type { Opportunity } from './opportunity.ts';
import { stageName } from './stages.ts';

/** After so many days in which nothing happened, a deal in this stage is stalling. */
export const ROT: ReadonlyMap<string, number> = new Map([
  ['Prospecting', 21],
  ['Qualified', 21],
  ['Proposal', 14],
  ['Negotiation', 14],
  ['Customer Commit', 14],
]);
export const PUSHED_AHEAD_DAYS = 30;
/** A change to one of these is work on the deal. Its `updatedAt` never is: the daily scoring stamps that. */
export const WORK_FIELDS: readonly string[] = ['stage', 'closeDate', 'amount', 'nextStep'];

const ownLines = [
  /stage moved/,
  /opportunity\s+(?:"[^"]*"|“[^”]*”)\s+(?:moved|created|won|lost)/,
  /[^\n]{0,80}\b(?:un)?enrolled in sequence/,
  /email (?:sent|opened|bounced)/,
  /sequence step/,
  /auto[- ]?(?:logged|created)/,
  /deal (?:score|rated)/,
  /✅ meeting held/,
];
/** The app's own lines among the notes, which are never somebody working the deal. */
export const SYS_NOTE: RegExp = new RegExp(`^(?:${ownLines.map(({ source }) => source).join('|')})`, 'i');

/** When something last happened on a deal, in milliseconds. */
export interface StallSignals {
  changeAt?: number;
  noteAt?: number;
  actAt?: number;
  /** When its close date was last moved later. */
  pushedAt?: number;
}
export interface StallVerdict {
  stalling: boolean;
  /** One line for the screen. */
  why: string;
  days?: number;
  threshold?: number;
  last?: string;
  /** The close date was moved so far out that the deal may rest. */
  pushed?: true;
  pushedTo?: string;
}

const day = 86_400_000;
export const timeOf = (text: unknown): number => Date.parse(String(text ?? '')) || 0;

type Judged = Pick<Opportunity, 'stage' | 'stageEnteredAt' | 'createdAt' | 'closeDate'>;

/** When somebody last worked on a deal, in milliseconds. */
export function lastWork(deal: Judged, { changeAt = 0, noteAt = 0, actAt = 0 }: StallSignals): number {
  return Math.max(timeOf(deal.stageEnteredAt) || timeOf(deal.createdAt), changeAt, noteAt, actAt);
}

export function stallOf(deal: Judged | null | undefined, signals: StallSignals = {}, now: number = Date.now()): StallVerdict {
  const threshold = deal && ROT.get(stageName(deal));
  if (!deal || !threshold) return { stalling: false, why: 'no stall rule for this stage' };
  const { changeAt = 0, noteAt = 0, actAt = 0, pushedAt } = signals;
  const last = lastWork(deal, signals);
  if (!last) return { stalling: false, why: 'no dates' };
  const days = Math.floor((now - last) / day);
  const closes = timeOf(deal.closeDate);
  if (pushedAt && closes - now > PUSHED_AHEAD_DAYS * day) {
    const pushedTo = new Date(closes).toISOString().slice(0, 10);
    return { stalling: false, pushed: true, pushedTo, days, why: `close date pushed out to ${pushedTo}` };
  }
  const source =
    last === noteAt ? 'a note' : last === actAt ? 'an activity' : last === changeAt ? 'a change to the deal' : 'the stage change';
  const stalling = days > threshold;
  const why = stalling ? `nothing for ${days} days (since ${source})` : `last: ${source}, ${days} days ago`;
  return { stalling, days, threshold, last: new Date(last).toISOString(), why };
}

type Listed = 'id' | 'name' | 'company' | 'companyId' | 'contactId' | 'stage' | 'amount' | 'closeDate' | 'owner' | 'syncedFromInstall';
export type StallingDeal = Pick<Opportunity, Listed> & StallVerdict;
/** The deals that have gone quiet, the longest first: those of which the same is to be said stand together. */
export const stallingDeals: Route<object, { ok: true; quiet: { why: string; ids: string[] }[] }> = route('GET', '/api/deal-stalls');

/** Where a deal that is pushed out moves to: the last day of the quarter after this one. */
export function nextQuarterEnd(now: number = Date.now()): string {
  const today = new Date(now);
  const quarter = Math.floor(today.getMonth() / 3);
  return localDay(new Date(today.getFullYear(), (quarter + 2) * 3, 0));
}

const ranks: readonly (readonly [title: RegExp, rank: number])[] = [
  [/\b(?:assistant|intern)\b/i, 0],
  [/\b(?:[se]?vp|vice president)\b/i, 4],
  [/\b(?:chief|c[efiortm]o|president|founder|owner|managing director)\b/i, 5],
  [/\b(?:director|head)\b/i, 3],
  [/\b(?:manager|lead)\b/i, 2],
];
/** A title that none of these words is in may be one from abroad. */
const rankOf = ({ jobTitle, title }: Contact): number => {
  const called = jobTitle || title || '';
  return ranks.find(([words]) => words.test(called))?.[1] ?? Math.max(1, _powerTier(called).tier);
};
const reachedAt = ({ lastContactedAt, updatedAt }: Contact): number => timeOf(lastContactedAt || updatedAt);

/** Whom to reach on a stalled deal: its own contact, else the most senior person who may be written to. */
export function bestContact(contacts: readonly Contact[], deal: Pick<Opportunity, 'contactId'>): Contact | null {
  const reachable = contacts.filter((contact) => contact.email?.includes('@') && !_doNotContact({ ...contact }));
  const own = reachable.find(({ id }) => id === deal.contactId);
  return own ?? reachable.toSorted((a, b) => rankOf(b) - rankOf(a) || reachedAt(b) - reachedAt(a))[0] ?? null;
}
