import { route, type Route } from '#core/shared/route.ts';

/** An event that was found in a text or a calendar file. */
export interface EventCandidate {
  name: string;
  /** `YYYY-MM-DD` on this computer's clock. */
  date: string;
  /** `HH:MM`; empty for an all-day event. */
  timeStart: string;
  timeEnd: string;
  startsAt: string;
  endsAt: string;
  venue: string;
  url: string;
  notes: string;
  description: string;
  source?: 'ics';
  /** The mail that it came from. */
  sourceEmailId?: string;
  /** A saved event that is being changed. */
  id?: string;
}

/** An event that the user keeps, to put into mails and onto calendars. */
export interface KeptEvent {
  id: string;
  name: string;
  description: string;
  venue: string;
  url: string;
  notes: string;
  sourceEmailId: string;
  /** `YYYY-MM-DD`, or with a time behind a `T`; either may be empty. */
  startsAt: string;
  endsAt: string;
  insertCount?: number;
  registrationUrl?: string;
  eventUrl?: string;
  locationUrl?: string;
}

/** What a saved event became on the account whose mail it came from. */
export interface EventMeeting {
  activityId: string;
  companyId: string;
  companyName: string;
  created?: boolean;
  /** A meeting was there already. */
  linked?: boolean;
}

// One address takes these; `action` tells them apart.
export const saveEvent: Route<{ action: 'save'; event: Partial<KeptEvent> }, { ok: true; id: string; meeting: EventMeeting | null }> =
  route('POST', '/api/events');
export const deleteEvent: Route<{ action: 'delete'; id: string }, { ok: true }> = route('POST', '/api/events');
export const listEvents: Route<object, { ok: true; events: KeptEvent[] }> = route('GET', '/api/events');
export const markInserted: Route<{ id: string }, { ok: true }> = route('POST', '/api/events/mark-insert');
/** Days are read as on that of the mail that a text comes from. */
export const parseEvents: Route<
  { text: string; sourceEmailId?: string },
  { ok: true; candidate: EventCandidate; candidates: EventCandidate[] }
> = route('POST', '/api/events/parse');

/** Puts the meetings of a calendar file on the calendar. */
export const importCalendar: Route<{ name: string; text: string }, { ok: true; logged: number; updated: number }> = route(
  'POST',
  '/api/calendar/import',
);

/** By these the invitation to one date is answered. */
interface InvitedDate {
  icsUid: string;
  icsSequence: number;
  seriesDate?: string;
}
/** A meeting by video that a mail invites to. */
export interface MailMeeting {
  subject: string;
  /** What it is held by, such as "Teams meeting". */
  kind: string;
  /** As the mail states them, in the zone `timezone`. */
  startsAt: string;
  endsAt: string;
  url: string;
  /** The mail's own "When" line. */
  when: string;
  timezone: string;
  /** Absent without a calendar file. */
  invite?: InvitedDate & { icsOrganizer: string; attendees: { email: string; name: string }[] };
  /** The later dates of its series, in UTC. */
  later?: (InvitedDate & Pick<MailMeeting, 'startsAt' | 'endsAt'>)[];
}
/** When a guest would rather have a meeting of the user's; ISO times. */
export interface ProposedTime {
  activityId: string;
  startsAt: string;
  endsAt: string;
}
/** What a mail that isn't from the organizer wants changed of a meeting: its time, or with none that it is off. */
export type AskedChange = Partial<Pick<ProposedTime, 'startsAt' | 'endsAt'>>;
/** Follows such a mail all the same, as the user says. */
export const takeChange: Route<{ id: string }, { ok: true; changed: number }> = route('POST', '/api/events/in-mail');
/** What a mail announces, for the reader. */
export const foundInMail: Route<
  { id: string },
  { ok: true; meeting: MailMeeting | null; events: EventCandidate[]; proposed?: ProposedTime; asked?: AskedChange }
> = route('GET', '/api/events/in-mail');
