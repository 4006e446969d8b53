import type { BaseRecord } from '#core/shared/records.ts';
import { instantOf } from '#book/records/shared/calendar-day.ts';
import type { Mention } from './note.ts';

/** Something done or to be done: a task, a call, a meeting. */
export interface Activity extends BaseRecord {
  cardId?: string;
  entityType?: string;
  entityId?: string;
  companyId?: string;
  contactId?: string;
  contactIds?: string[];
  /** The address of a person whom it names by that alone. */
  contactEmail?: string;
  opportunityId?: string;
  /** The older name of `opportunityId`. */
  oppId?: string;
  activityType?: string;
  /** Of one that is for nobody, and was made in life mode. */
  space?: 'life';
  subject?: string;
  notes?: string;
  /** `open`, `done` or `cancelled`; some imports write `completed` or `closed`. */
  status?: string;
  date?: string;
  /** A day, `YYYY-MM-DD`, or a full time. */
  dueDate?: string;
  completedAt?: string;
  cancelledAt?: string;
  meetingStart?: string;
  meetingEnd?: string;
  /** When it really began, where that was seen; `completedAt` is its end. */
  startedAt?: string;
  /** The local start, `HH:MM`, as it was typed. */
  meetingTime?: string;
  assignee?: string;
  meetingUrl?: string;
  joinUrl?: string;
  attendees?: unknown;
  outcome?: string;
  transcriptId?: string;
  source?: string;
  /** The user's rule that made it. */
  ruleName?: string;
  /** Kept to the team. */
  internal?: boolean;
  /** The last day of one that runs over several. */
  endDate?: string;
  /** Older names of `activityType`, `subject` and `notes`. */
  type?: string;
  title?: string;
  description?: string;
  details?: string;
  entityName?: string;
  mentions?: Mention[];
  meetingDurationMin?: number;
  /** The "When" line of a meeting found in mail. */
  meetingWhen?: string;
  allDay?: boolean;
  /** The meeting that it follows, and the saved event that it was made from. */
  sourceMeetingId?: string;
  eventId?: string;

  /** The invitation that it came from, and the user's answer to it. */
  icsUid?: string;
  icsOrganizer?: string;
  icsSequence?: number;
  /** The date of its series that it was moved from. */
  seriesDate?: string;
  rsvp?: Rsvp;

  /** When its prep was ready, how it was logged as held, and what followed. */
  prepAt?: string;
  heldVia?: string;
  heldAt?: string;
  /** The user's word, and the start for which they gave it. */
  heldDecision?: { outcome: string; start: string; at: string; by: 'user' };
  rescheduleMail?: RescheduleMail;
  /** When a meeting was last given another time. */
  movedAt?: string;
  afterAt?: string;
  afterDone?: { tasks: number; opp: string[]; email: boolean };
  /** When it was tied to a transcript that came as a note. */
  transcriptLinkedAt?: string;

  /** Its event in Google Calendar. */
  gcalEventId?: string;
  gcalLink?: string;
  gcalAt?: string;
  gcalResponses?: { email: string; name: string; response: string }[];
  gcalSyncedAt?: string;
  gcalError?: string;
  gcalCancelledAt?: string;
  /** Of the last invitation that its guests were mailed. */
  inviteSequence?: number;
  /** What the guests were told beside the time; `subject` where they know the meeting by another title. */
  invitation?: { subject?: string; description?: string; location?: string };

  /** When the user had it counted as logged, for one that was only detected, recorded or noted. */
  loggedAt?: string;

  /** Its reminder was shown, comes back at a time, or was dismissed for good. */
  remindedAt?: string;
  snoozedUntil?: string;
  dismissedAt?: string;
}

/** Nothing is left to do about it. */
export function isOver({ status }: { status?: unknown }): boolean {
  return /^(?:done|completed|closed|cancelled)$/i.test(String(status ?? ''));
}
/** It was done, and not given up. */
export function isDone(activity: { status?: unknown }): boolean {
  return isOver(activity) && !/^cancelled$/i.test(String(activity.status));
}

/** It is still to be done: it says so, or has a day and is not over in whatever words others use. */
export function isToDo({ status, dueDate }: { status?: unknown; dueDate?: unknown }): boolean {
  return status === 'open' || (Boolean(dueDate) && !isOver({ status }));
}

/** The user's answer to an invitation, and the last try to send one that failed. */
export interface Rsvp {
  answer?: 'accept' | 'tentative' | 'decline';
  at?: string;
  via?: 'google' | 'email';
  /** The user's address on the invitation, and the one that the answer was sent from. */
  as?: string;
  from?: string;
  organizer?: string;
  error?: string;
  triedAt?: string;
}

/** The newest mail in which a meeting's people asked to move or cancel it. */
export interface RescheduleMail {
  at: number;
  emailId: string;
  from: string;
  subject: string;
  /** The words that say so. */
  said: string;
  date: string;
}

/** When it took place, which is often days before somebody notes it as done; 0 where nothing tells it. */
export const activityTime = ({ meetingStart, completedAt, date, dueDate, createdAt }: Partial<Activity>): number =>
  instantOf(meetingStart || completedAt || date || dueDate || createdAt || '') || 0;

/** Whether a meeting was not held at its time, unless somebody says later that it was: its people asked for another, or the user says so. */
export function wasMoved({ outcome, rescheduleMail }: Partial<Activity>): boolean {
  return outcome === 'rescheduled' || rescheduleMail !== undefined;
}

/** Whether the user's own side was among itself. */
export function isAmongUs({ internal, activityType, type }: Partial<Activity>): boolean {
  return Boolean(internal) || /internal/i.test(activityType || type || '');
}

/** What somebody wrote of a call's or meeting's outcome; a word that only marks it as done is none. */
export function outcomeOf({ outcome }: { outcome?: unknown }): string {
  const said = typeof outcome === 'string' ? outcome.trim() : '';
  return /^(?:held|done)$/i.test(said) ? '' : said;
}
/** What the notes on a call or meeting tell of it. Those on an invitation or a booking are what it said beforehand. */
export function toldInNotes({ notes, icsUid, source = '' }: Partial<Activity>): string {
  return icsUid || ['booking', 'event'].includes(source) ? '' : (notes ?? '').trim();
}
/** What is written of a call or meeting that was held. */
export function recapOf(activity: Partial<Activity>): string {
  return outcomeOf(activity) || toldInNotes(activity);
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    activity: Activity;
  }
}
