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
  /**
   * Another agent shows a home of the user's: `agent` is them, as their buyers read of them, and this is whom they have to do
   * with. They hand their buyers one link, with which each rates under a name of their own.
   */
  listingAgent?: AgentCard;
}

/** What one person says of one home. */
export interface Rating {
  stop: string;
  /** By the question's key: an option's value, a number of a scale, or words. */
  answers: { [question: string]: string | number };
  note: string;
}
export interface FiledRating extends Rating {
  /** What a guest calls themselves. */
  name?: string;
  /** The day's token. */
  zevir: string;
  person: string;
  at: string;
}

/** A link with this key shows the page and keeps nothing. */
export const previewKey = 'preview';

/** The link that a visiting agent hands to their buyers; each of them gets a key that begins with it. */
export const guestKey = 'guest';
export const isGuest = (person: string): boolean => /^guest-[a-f\d]{16}$/.test(person);

/** Operations of the app, each at a path of its own. */
export interface DayOperations {
  /** A day keeps its token; publishing again opens a closed page. */
  publish: [{ zevir: string; dayId: string; agentKey: string; day: PublishedDay }, { zevir: string }];
  close: [{ zevir: string }, { closedAt: string }];
  /** Takes the page away with what was said on it: its links lead nowhere then. */
  remove: [{ zevir: string }, object];
  /** Takes one person off the page, with what they said there. */
  forget: [{ zevir: string; person: string }, object];
  /** What was said or changed since the mark, the oldest first; `more` is left after these. */
  answers: [{ since: number }, { answers: FiledRating[]; mark: number; more: boolean }];
  takeover: [{ zevir: string }, { dayId: string; agentKey: string; closedAt: string; payload: { people: string[] } }];
}

/** What stands in the page of one person. */
export interface RatingPage extends Omit<PublishedDay, 'people' | 'listingAgent'> {
  zevir: string;
  /** Theirs, or `previewKey`. */
  person: string;
  who: string;
  /** They bring buyers, whom they hand the guests' link. */
  hosts?: true;
  closed: boolean;
  /** What they said before, by stop. */
  said: { [stop: string]: Omit<Rating, 'stop'> };
}
