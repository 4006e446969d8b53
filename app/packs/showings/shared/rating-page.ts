// What the app, the service and the page on which buyers rate homes say to one another.
import type { AgentCard } from '#packs/homes/shared/buyer-zone.ts';
import type { Question } from './showing-day.ts';

/** One home of a day, as the people who see it read of it. */
export type PublishedStop = { id: string; mins: number } & Record<
  'at' | 'address' | 'town' | 'headline' | 'blurb' | 'sub' | 'price' | 'facts' | 'photo',
  string
>;

export interface RatingPerson {
  /** In their own link, which is what lets them rate. */
  key: string;
  name: string;
  role: 'buyer' | 'agent';
}

export interface PublishedDay {
  name: string;
  /** `YYYY-MM-DD`. */
  date: string;
  agent: AgentCard;
  stops: PublishedStop[];
  people: RatingPerson[];
  questions: Question[];
}

/** What one person says of one home. */
export interface Rating {
  stop: string;
  /** By the question's key: an option's value, a number of a scale, or words. */
  answers: { [question: string]: string | number };
  note: string;
}
export interface FiledRating extends Rating {
  /** The day's token. */
  zevir: string;
  person: string;
  at: string;
}

/** A link with this key shows the page and keeps nothing. */
export const previewKey = 'preview';

/** Operations of the app, each at a path of its own. */
export interface DayOperations {
  /** A day keeps its token; publishing again opens a closed page. */
  publish: [{ zevir: string; dayId: string; agentKey: string; day: PublishedDay }, { zevir: string }];
  close: [{ zevir: string }, { closedAt: string }];
  /** What was said or changed since the mark, the oldest first; `more` is left after these. */
  answers: [{ since: number }, { answers: FiledRating[]; mark: number; more: boolean }];
  takeover: [{ zevir: string }, { dayId: string; agentKey: string; closedAt: string; payload: { people: string[] } }];
}

/** What stands in the page of one person. */
export interface RatingPage extends Omit<PublishedDay, 'people'> {
  zevir: string;
  /** Theirs, or `previewKey`. */
  person: string;
  who: string;
  closed: boolean;
  /** What they said before, by stop. */
  said: { [stop: string]: Omit<Rating, 'stop'> };
}
