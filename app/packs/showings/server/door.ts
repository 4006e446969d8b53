import { service, type Service } from '#core/server/feature.ts';
import type { Showing } from '#packs/homes/shared/home-records.ts';
import type { ComingDay } from '../shared/coming-day.ts';

/** What one buyer said at one stop: their note, and their answers under the keys of the day's questions. */
export interface StopEntry {
  who?: string;
  note?: string;
  [answer: string]: unknown;
}
export interface RatedStop {
  /** `HH:MM`. */
  at?: string;
  label?: string;
  listingId?: string;
  /** From 0 to 100; absent until somebody rated it. */
  score?: number | null;
  said: StopEntry[];
}
export interface DayFeedback {
  name?: string;
  date?: string;
  /** The buyers' feedback page is published. */
  live?: boolean;
  score?: number | null;
  stops: RatedStop[];
  recap?: string;
}

/** One publish or mailing, which writes a few recaps at most; without `bake` it writes none. */
export interface RecapRun {
  bake?: boolean;
  recaps?: number;
}
export interface DayRecap {
  /** Empty for a day that has none. */
  summary: string;
  summaryAt: string;
  /** It was written from older answers, and is made anew at the next publish. */
  summaryPending: boolean;
}

export interface ShowingFeedback {
  /** The day in words, for those who said this on it. */
  _bzDaySummary(dayId: string, said: readonly Showing[], run: RecapRun): Promise<DayRecap>;
  /** What the buyers said on a showing day, pooled; nothing when the day has none. */
  _sdDayFeedback(dayId: string): Promise<DayFeedback | null>;
  /** One buyer's answers at one stop in one line; empty when they gave none. */
  answersLine(stop: RatedStop, entry: StopEntry): string;
}
export const showingFeedback: Service<ShowingFeedback> = service('the feedback of showing days');

export interface ComingShowings {
  /** The next days on which these people are shown homes, as they may see them. */
  upcoming(people: readonly { id: string }[]): ComingDay[];
}
export const comingShowings: Service<ComingShowings> = service('the coming days of showings');
