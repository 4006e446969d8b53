import { route, type Route } from '#core/shared/route.ts';
import type { Attendee } from './meeting.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    googleCal?: {
      /** False keeps invitations from going out through Google. */
      invites?: boolean;
    };
  }
}

export interface Invited extends Attendee {
  contactId?: string;
}

/** What the window of a meeting's guests shows. */
export interface GuestsView {
  ok: true;
  activityId: string;
  subject: string;
  startsAt: string;
  /** The meeting's page in Google Calendar. */
  link: string;
  over: boolean;
  guests: Attendee[];
  /** People of the account who are not invited yet. */
  people: { contactId: string; email: string; name: string }[];
}
export interface GuestsChanged extends GuestsView {
  added?: Attendee[];
  removed?: Attendee[];
  /** Everybody was invited already. */
  nothing?: boolean;
}
/** `invites` tells whether invitations go out through it: beside an Outlook they don't. */
export const googleStatus: Route<object, { ok: true; connected: boolean; invites: boolean; email: string }> = route(
  'GET',
  '/api/gcal/status',
);
export const googleGuests: Route<{ activityId: string }, GuestsView> = route('GET', '/api/gcal/guests');
export const changeGoogleGuests: Route<{ activityId: string; add?: Invited[]; remove?: string[] }, GuestsChanged> = route(
  'POST',
  '/api/gcal/guests',
);

export interface EventToAdd {
  subject: string;
  description?: string;
  location?: string;
  /** A time without a zone is one of `timezone`, else of what `when` names, else of this computer's clock. */
  start: string;
  end?: string;
  timezone?: string;
  when?: string;
}
export type EventAdded =
  | { ok: true; eventId: string; htmlLink: string; start: string; end: string; zone: string }
  | { ok: false; error: string; notConnected?: boolean };
/** Puts one event on the user's Google calendar, with no guests. */
export const addGoogleEvent: Route<EventToAdd, EventAdded> = route('POST', '/api/gcal/add-event');
