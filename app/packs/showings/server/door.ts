import { service, type Service } from '#core/server/feature.ts';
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

export interface ShowingFeedback {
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
