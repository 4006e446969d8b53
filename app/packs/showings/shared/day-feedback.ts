/** What was said on showing days, as the agent reads it. */
import { route, type Route } from '#core/shared/route.ts';
import type { PooledFeedback } from '#packs/homes/shared/home-records.ts';

/** Answers and options in their words. */
export interface AskedQuestion {
  key: string;
  label: string;
  kind: 'chips' | 'scale' | 'text';
  /** The best first. */
  options?: string[];
  max?: number;
}
export interface SaidRow {
  who: string;
  role: 'buyer' | 'agent';
  answers: { [question: string]: string };
  note: string;
}
/** What all buyers made of one home, without a name. */
export interface StopPool {
  /** Each question with how often it was answered how. */
  byField: NonNullable<NonNullable<PooledFeedback['structured']>['byField']>;
  /** From 0 to 100; null until a buyer has rated it. */
  score: number | null;
  /** Over how many answers. */
  rated: number;
}
export interface StopFeedback extends StopPool {
  id: string;
  label: string;
  listingId: string;
  listingType: string;
  questions: AskedQuestion[];
  said: SaidRow[];
}
export interface FeedbackOfDay {
  id: string;
  name: string;
  date: string;
  stops: StopFeedback[];
}
export const adviceKinds = ['favorite', 'worst', 'split', 'quiet'] as const;
export interface Advice {
  kind: (typeof adviceKinds)[number];
  text: string;
}
/** Of one day, or the days on which a buyer rated homes with their own words alone, the latest first. */
export const dayFeedback: Route<{ recordId?: string; contactId?: string }, { ok: true; days: FeedbackOfDay[]; advice: Advice[] }> = route(
  'GET',
  '/api/showing-day/feedback',
);
