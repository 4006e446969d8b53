// What the events service does on the evening itself and after it: the hosts' check-in page, and the guests' feedback.
import type { FeedbackAnswer } from './feedback.ts';

/** A guest as the hosts see them at the door, and what they said about them. */
export interface CheckinPerson {
  /** The registration's, or one of its own for who walked in. */
  id: string;
  name: string;
  email: string;
  company: string;
  walkIn: boolean;
  /** Null while nobody has marked them. */
  attended: boolean | null;
  markedBy: string;
  /** One for each host. */
  ratings: { byEmail: string; byName: string; rating: string }[];
  /** One for each host; an empty text was taken back. */
  notes: { by: string; byEmail: string; byName: string; text: string }[];
}
export interface CheckinPage {
  title: string;
  when: string;
  accent: string;
  /** Whose link this is. */
  host: { id: string; name: string };
  /** Absent where the caller has the list as it is. */
  people?: CheckinPerson[];
  /** Differs when the list does. */
  version: string;
}
/** Everybody whom a host has marked, rated or written about, of a page on which something changed. */
export interface EveningPage {
  eventToken: string;
  people: CheckinPerson[];
  answers: FeedbackAnswer[];
  cursor: number;
}

declare module '../function.ts' {
  interface EventOperations {
    /** Gives each host a link of their own; whoever is not named any more loses theirs. `guests` are known to the app alone. */
    hostLinks: [
      {
        eventToken: string;
        hosts: { id: string; name: string; email: string }[];
        guests: { id: string; name: string; email: string; company: string }[];
      },
      { links: { [personId: string]: string } },
    ];
    /** By page, since a cursor each. */
    eveningPull: [{ pages: { [eventToken: string]: number } }, { pages: EveningPage[] }];
  }
  interface GuestOperations {
    /** For whoever has a host's link; the key in it says who that is. */
    checkinGet: [{ eventToken: string; key: string; known?: string | undefined }, CheckinPage];
    /** What is absent stays as it is. */
    checkinSave: [
      {
        eventToken: string;
        key: string;
        id: string;
        attended?: boolean | null | undefined;
        rating?: string | undefined;
        note?: string | undefined;
      },
      { person: CheckinPerson },
    ];
    /** `entry` stays the same while one form is sent again: its first answer may have been lost. */
    checkinWalkIn: [
      {
        eventToken: string;
        key: string;
        entry?: string | undefined;
        name: string;
        email: string;
        company: string;
        rating: string;
        note: string;
      },
      { person: CheckinPerson },
    ];
    feedbackSubmit: [{ e: string; r: string } & Pick<FeedbackAnswer, 'rating' | 'again' | 'question' | 'comment'>, object];
  }
}
declare module '../room.ts' {
  interface RoomCounters {
    /** How far the evening's marks and the feedback were pulled. */
    eveningCursor?: number;
  }
}
