// What the app asks of the events service, and what guests send to it. Each operation is a path after the service's address.
import type { Days } from '#day/calendar/shared/event-clock.ts';
import type { FormField, PageBlock, PageView } from './page-design.ts';

/** A registration page as it is published. */
export interface PublishedPage extends PageView {
  /** Its record, by which the page is found again where the answer to its first publish was lost. */
  eventId: string;
  blocks: PageBlock[];
  form: FormField[];
  /** 0 for no limit. */
  capacity: number;
  /** In milliseconds; 0 without a day. */
  endsAt: number;
  /** How long the event runs; 0 where nobody says. */
  meetMins: number;
  /** The days that it takes on calendars, where these are whole. */
  days?: Days;
  /** Whose name the mail to guests bears, and where answers go. */
  fromName: string;
  replyTo: string;
  /** Invites in the guests' calendars, which take a change from nobody else. */
  organizer?: string;
  /** Ends the ids of its calendar entries. */
  calendarDomain: string;
  calendarSequence?: number;
  /** The page says so, and takes nobody. */
  calledOff?: boolean;
}

export type RegistrationStatus = 'registered' | 'waitlist' | 'unregistered';
export interface Registration {
  id: string;
  /** The page's. */
  eventToken: string;
  status: RegistrationStatus;
  name: string;
  email: string;
  company: string;
  answers: { [key: string]: string };
  /** The id of the person whose link brought the guest; empty without one. */
  ref: string;
  /** The service has sent the guest's confirmation. */
  confirmed: boolean;
  /** In milliseconds. */
  at: number;
  changedAt: number;
}
export interface PulledPage {
  since: number;
  /** Seats of guests who are known to the app alone. */
  held: number;
}
export interface PageStats {
  eventToken: string;
  /** The seats taken, those held by the app included. */
  regCount: number;
  waiting: number;
  views: number;
  viewsByRef: { [personId: string]: number };
  /** By UTC day, the last eight. */
  viewsByDay: { [day: string]: number };
  /** By UTC hour, such as `2030-03-10T21`, and by day what was counted so earlier; none from an older service. */
  viewsByHour?: { [hour: string]: number };
  /** The `since` of the next pull, which should follow at once when there is `more`. */
  cursor: number;
  more: boolean;
}

/** By operation: what is sent, and what is answered beside `ok`. */
export interface EventOperations {
  /** Without an `eventToken` the page is a new one. A picture is sent once; null takes it away. */
  publish: [
    {
      eventToken: string;
      page: PublishedPage;
      held: number;
      headerImage?: string | null | undefined;
      background?: string | null | undefined;
      /** A new picture for the mails, or the address of the one that stays. */
      mailImage?: string | undefined;
    },
    { eventToken: string; url: string; headerImage: string; background: string; mailImage: string },
  ];
  /** The page answers that it was taken down; its registrations stay. */
  takeDown: [{ eventToken: string }, object];
  /** Marks the page as that of an event that is called off, or is on again. */
  callOff: [{ eventToken: string; calledOff: boolean; calendarSequence: number }, object];
  /** Ends the page and forgets its guests. */
  delete: [{ eventToken: string }, object];
  /** Makes the caller the owner where their computer replaces a lost one that published the page. */
  takeOver: [{ eventToken: string }, object];
  /** What changed on these pages since a cursor each, and how they stand. A page that is gone is left out. */
  regsPull: [{ pages: { [eventToken: string]: PulledPage } }, { registrations: Registration[]; pages: PageStats[]; total: number }];
  /** Forgets registrations that were deleted in the app, by `eventToken:id`; not those of guests who registered again after `deletedAt`. */
  regsAck: [{ ids: string[]; deletedAt?: { [id: string]: number } | undefined }, { removed: number }];
  /** With `quiet` the guest gets no mail. Who registered again after `changedAt` stays. */
  unregister: [{ eventToken: string; id: string; quiet?: boolean; changedAt?: number }, { registration: Registration }];
  /** Refused with `full` unless `over` agrees to seat the guest past the limit. With `quiet` they get no mail. */
  promote: [
    { eventToken: string; id: string; over: boolean; quiet?: boolean },
    { registration: Registration; confirmed: boolean; over: boolean },
  ];
  /** Refused with `registered` where the guest has a seat. */
  waitlistAdd: [
    // The guest stands apart, for each request bears the host's own address as `email`.
    { eventToken: string; guest: { name: string; email: string; company: string }; notify: boolean },
    { registration: Registration; already: boolean; position: number; mailed: boolean },
  ];
}
export type EventOperation = keyof EventOperations;

/** What a guest sees of a page. */
export interface GuestPage extends PageView {
  eventToken: string;
  blocks: PageBlock[];
  form: FormField[];
  headerImage: string;
  background: string;
  /** Registering puts a guest on the waiting list now. */
  full: boolean;
  /** The event is over or called off, or its page was taken down. */
  closed: boolean;
  calledOff?: boolean;
}

/** By operation, for the page itself. */
export interface GuestOperations {
  get: [{ eventToken: string }, GuestPage];
  /** Counts a look at the page, for the person whose link led there. */
  view: [{ eventToken: string; ref: string }, object];
  /** A guest who has a seat or waits is answered as before. */
  register: [
    { eventToken: string; name: string; email: string; company: string; answers: { [key: string]: string }; ref: string },
    {
      status: RegistrationStatus;
      /** On the waiting list, from 1. */
      position: number;
      mailed: boolean;
      /** Comes with the seat of an online event. */
      joinUrl: string;
    },
  ];
  /** By the link in the guest's own mail. */
  cancel: [{ eventToken: string; id: string; key: string }, object];
}
