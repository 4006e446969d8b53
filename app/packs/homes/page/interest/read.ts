/** What buyers did on their Rudi Zadus, as a record's page asks for it: of one buyer, or about one home. */
import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import type { CardContext } from '#core/page/sections.ts';
import { zoneInterest } from '../../shared/buyer-zone.ts';

export type Interest = Omit<NonNullable<typeof zoneInterest.answer>, 'ok'>;
export interface CardInterest {
  /** On the page of a home, else of a buyer. */
  listing: boolean;
  d: Interest;
}

/** Nothing when it can't be read. */
export async function readInterest(listing: boolean, id: string): Promise<Interest | undefined> {
  const answer = await ask(zoneInterest, listing ? { listing: id } : { contact: id });
  return answer.ok ? answer : undefined;
}

/** Nothing where the card has no place: without the pack, and on records that are no buyer and no home that an agent carries. */
export async function interestFor({ type, id }: CardContext): Promise<CardInterest | undefined> {
  if (!id || !(await on._rePackOn()).zones) return undefined;
  const listing = type !== 'contact';
  if (listing && !on._reIsCarried(type)) return undefined;
  return { listing, d: (await readInterest(listing, id)) ?? { zones: [], people: [], questions: [] } };
}

/** A time in as few words as it takes. */
export function _cfavWhen(at: string): string {
  const time = new Date(at);
  if (!at || Number.isNaN(time.getTime())) return '';
  const isThisYear = time.getFullYear() === new Date().getFullYear();
  return time.toLocaleDateString('en-US', { month: 'short', day: 'numeric', ...(!isThisYear && { year: 'numeric' }) });
}
