import { route, type Route } from '#core/shared/route.ts';
import type { Activity } from '#book/notes/shared/activity.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Further addresses by which the user may be invited. */
    myEmails?: string[];
  }
}

/** When a meeting is, for people who may be elsewhere: on this computer's clock, with its zone. */
export const whenOf = (start: string | number, language?: string): string =>
  new Date(start).toLocaleString(language, {
    weekday: 'long',
    year: 'numeric',
    month: 'long',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
    timeZoneName: 'short',
  });

/** A meeting that other people are asked to. */
export interface InviteRequest {
  subject: string;
  /** ISO times. */
  start: string;
  end: string;
  /** Both are days then, the end the one after the last. */
  allDay?: boolean;
  contactIds?: string[];
  emails: string[];
  description?: string;
  location?: string;
  /** `teams` for an online meeting of the connected Outlook. */
  video?: string;
  /** False for a meeting without a Google Meet link. */
  meet?: boolean;
  /** The meeting as it stands on the user's own calendar. */
  activityId?: string;
}
export interface InviteMade {
  ok: true;
  /** Google mailed the guests. */
  gcal?: true;
  meetUrl?: string;
  /** Otherwise, where the calendar file is read. */
  url?: string;
  /** Why there is no online meeting. */
  teamsError?: string;
}
export const makeInvite: Route<InviteRequest, InviteMade> = route('POST', '/api/calendar/ics');

/** The calendar file of an invitation, as a download. */
export const inviteFileAt: Route<{ file: string }, never> = route('GET', '/api/calendar/ics');
/** Hands the same file to the system's calendar program; `opened` is false where there is none. */
export const openInvite: Route<{ file: string }, { ok: true; opened: boolean }> = route('POST', '/api/calendar/ics/open');

/** Who has a meeting on their calendar from the app's own invitation. Google tells those whom it invited by itself. */
export function mailedGuests({ attendees, gcalEventId, inviteSequence, source }: Activity): { email: string; name?: string }[] {
  const isMailed = !gcalEventId && (inviteSequence !== undefined || source === 'booking');
  const guests = (isMailed && Array.isArray(attendees) ? attendees : []) as { email?: string; name?: string }[];
  return guests.flatMap(({ email, name }) => (email ? [{ email, ...(name && { name }) }] : []));
}

/** How many guests have a meeting that is still ahead on their calendars. */
export const guestsAhead: Route<{ activityId: string }, { ok: true; subject: string; guests: number }> = route(
  'GET',
  '/api/calendar/ics/guests',
);
/** Mails them that the meeting is called off, with the file that takes it off their calendars. */
export const callOffMeeting: Route<{ activityId: string }, { ok: true; told: number }> = route('POST', '/api/calendar/ics/call-off');

/** A user's answer to an invitation. */
export type Answer = 'accept' | 'tentative' | 'decline';
export const answerWords: Record<Answer, string> = { accept: 'Accepted', tentative: 'Tentative', decline: 'Declined' };

/** What can be answered to an invitation, and how the answer travels. */
export interface InviteState {
  ok: true;
  id: string;
  subject: string;
  start: string;
  over: boolean;
  /** How many dates ahead the answer is for. */
  dates: number;
  uid: string;
  fromInvite: boolean;
  organizer: string;
  mineOrganizer: boolean;
  /** The user's address on the invitation, or the first that the user has. */
  invitedAs: string;
  onInvite: boolean;
  guests: { email: string; name: string }[];
  answer: Answer | '';
  answeredAt: string;
  via: string;
  lastError: string;
  sendFrom: string;
  canMail: boolean;
  google: boolean;
  /** Mail goes out from another address than the one that was invited. */
  fromOther: boolean;
  can: boolean;
  /** Why it can't be answered. */
  why: string;
}
export const inviteState: Route<{ activityId: string }, InviteState> = route('GET', '/api/meeting/rsvp');

export interface AnswerResult {
  ok: boolean;
  via?: 'google' | 'email';
  error?: string;
  /** The invitation kept no organizer: the user has to name one. */
  needOrganizer?: boolean;
  /** Google was asked. */
  tried?: boolean;
  /** The answer that stands now. */
  answer: Answer | '';
  fromOther?: boolean;
  sendFrom?: string;
  invitedAs?: string;
}
/** Answers the whole invitation, unless it is `onlyDate` of its series. */
export const answerInvite: Route<{ activityId: string; answer: Answer; organizer?: string; onlyDate?: boolean }, AnswerResult> = route(
  'POST',
  '/api/meeting/rsvp',
);

export interface Accepted {
  id: string;
  subject: string;
  answer: Answer;
}
/** The meetings ahead that the user said yes or perhaps to; of one alone, whether it is among them. */
export const acceptedMeetings: Route<{ activityId?: string }, { ok: true; meetings: Accepted[] }> = route('GET', '/api/meeting/rsvp/list');
