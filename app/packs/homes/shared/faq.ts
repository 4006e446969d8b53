/** The questions about a home, which show on buyers' pages once they are public and answered. */
import { route, type Route } from '#core/shared/route.ts';
import type { HomeQuestion } from './home-records.ts';

/** A question that differs only in case, spaces and punctuation is the same one; empty for one in another script. */
export const _lfqNorm = (question: string): string =>
  question
    .toLowerCase()
    .replaceAll(/[^a-z0-9]/g, '')
    .slice(0, 80);

export interface FaqChange {
  id: string;
  /** What was written or changed; `key` is the one under which the question stands, and absent for a new one. */
  rows: Pick<HomeQuestion, 'key' | 'q' | 'a' | 'public' | 'source'>[];
  /** The keys of those that were taken off. */
  removed: string[];
}
type Faq = { ok: true; faq: HomeQuestion[] };
/** Writes these changes alone, so that what buyers ask meanwhile stays; answers all questions of the home. */
export const saveFaq: Route<FaqChange, Faq> = route('POST', '/api/listing/faq');

export interface FaqHome extends Record<'type' | 'id' | 'label' | 'sub', string> {}
/** The homes that hold every word, by their names; `total` counts all of them. */
export const faqHomes: Route<{ q?: string }, { ok: true; homes: FaqHome[]; total: number }> = route('GET', '/api/listing/faq-homes');
/** Puts a question on a home; `already` when it stands there. */
export const clipQuestion: Route<{ id: string; q: string }, Faq & { already?: true }> = route('POST', '/api/listing/faq-clip');
