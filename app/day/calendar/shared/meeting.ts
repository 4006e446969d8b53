import type { BaseRecord } from '#core/shared/records.ts';
import type { Activity } from '#book/notes/shared/activity.ts';

export interface Attendee {
  email: string;
  name: string;
  /** `accepted`, `declined`, `tentative` or `waiting`; of a feed's only who declined. */
  response?: string;
}

/** A meeting found in mail or read from a calendar. Mail, calendars, prep and reminders share the row: each patches its own fields. */
export interface Meeting extends BaseRecord {
  subject?: string;
  kind?: string;
  /** ISO times. */
  startsAt?: string;
  endsAt?: string;
  /** Where it is joined. */
  url?: string;

  /** The mail that it was found in, with its sender and its "When" line. */
  emailId?: string;
  from?: string;
  when?: string;

  /** `outlook` on every row from a calendar, whichever that is. */
  source?: string;
  via?: 'google' | 'feed' | 'outlook';
  calendar?: string;
  uid?: string;
  /** Which version of its invitation it was found in. */
  sequence?: number;
  /** The date of its series that it was moved from. */
  seriesDate?: string;
  gcalId?: string;
  gcalLink?: string;
  location?: string;
  organizer?: Attendee | null;
  /** The user is its organizer. */
  mine?: boolean;
  /** The first sixty of `attendeeCount`. */
  attendees?: Attendee[];
  attendeeCount?: number;
  agenda?: string;
  recurring?: boolean;
  /** Marked so on its calendar: it gets on no account's timeline by itself, which colleagues read. */
  isPrivate?: boolean;
  /** It leaves its time free on its calendar. */
  isFree?: boolean;

  prepAt?: string;
  /** The record that it is about. */
  rec?: { id: string; type?: string; name?: string };
  /** Its reminder was shown, comes back at a time, or was dismissed for good; its time stays taken. */
  remindedAt?: string;
  snoozedUntil?: string;
  dismissedAt?: string;
  /** It is over, and off the day. */
  doneAt?: string;
  /** That is so because the user declined it in their own calendar. */
  isDeclined?: boolean;
}

/** Who is there. Many calendars don't list the organizer among the guests. */
export function everyoneAt({ organizer, attendees = [] }: Pick<Meeting, 'organizer' | 'attendees'>): Attendee[] {
  const isOrganizer = ({ email }: Attendee): boolean => email.toLowerCase() === organizer?.email.toLowerCase();
  return organizer?.email && !attendees.some(isOrganizer) ? [organizer, ...attendees] : attendees;
}

/** The UID that calendars know a meeting by; one that came as an invitation has its start behind it. */
export function calendarUid({ icsUid = '' }: Partial<Activity>): string {
  return icsUid.startsWith('ics:') ? icsUid.slice(4).replace(/:\d{4}-\d\d-\d\d(?:T[\d:.]*(?:Z|[+-]\d\d:?\d\d)?)?$/, '') : icsUid;
}

const namesAt = (start: string | undefined, ...words: (string | undefined)[]): string[] =>
  words.flatMap((word) => (word ? `${word.trim().toLowerCase()}|${Date.parse(start ?? '')}` : []));

/** By which a meeting is known that stands on a calendar, in a mail and on the books: where two share one, they are the same. */
export const namesOfMeeting = ({ startsAt, subject, url, gcalId, uid }: Meeting): string[] => namesAt(startsAt, subject, url, gcalId, uid);
export function namesOfActivity(activity: Activity): string[] {
  const { meetingStart, subject, meetingUrl, joinUrl, gcalEventId } = activity;
  return namesAt(meetingStart, subject, meetingUrl, joinUrl, gcalEventId, calendarUid(activity));
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    meeting: Meeting;
  }
}

/** What the user's calendars gave, each source in the same rows. */
export interface CalendarRead {
  ok: boolean;
  /** By their start. */
  rows: Meeting[];
  /** One for each calendar that could not be read. */
  errors: string[];
  /** Those of the feeds and the Outlook program: what is known of them still stands. */
  unread?: Pick<Meeting, 'via' | 'calendar'>[];
  /** How many events of the Outlook program are no meetings. */
  others: number;
  /** How many of the rows are Google's; -1 when it was not read. */
  google?: number;
  /** How many feeds were tried. */
  feeds?: number;
  /** The new Outlook answers no script, so its calendar comes only from a feed; none was given. */
  newOutlook?: boolean;
  noFeed?: boolean;
  /** Outlook is not open. */
  notRunning?: boolean;
}
