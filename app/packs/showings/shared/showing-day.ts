import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** Closes a day's page to new answers; those that came stay. */
export const unpublishDay: Route<{ id: string }, { ok: true }> = route('POST', '/api/showing-day/unpublish');
export interface PublishedLinks {
  /** How many homes and people are on the page. */
  stops: number;
  people: number;
  /** The page's token. */
  zevir: string;
  /** Each person's own link, by contact. */
  links: { [contactId: string]: string };
  agentUrl: string;
  preview: string;
}
/** Puts the page up on which the day's buyers rate each home; again, it shows the day as it stands now under the same links. */
export const publishDay: Route<{ recordId: string }, { ok: true } & PublishedLinks> = route('POST', '/api/showing-day/publish');
/** Where a day's page is published and changed; empty if it is here. */
export const dayPageKept: Route<{ id: string }, { ok: true; kept: string }> = route('GET', '/api/showing-day/page-kept');

interface MailedOut {
  sent: number;
  /** Who was not reached, each with the reason. */
  failed?: string[];
  /** Why nothing went. */
  note?: string;
}
// One address takes both; `preview` tells them apart.
/** `fresh` are those who have not had the latest summary; `zone` says that they have a live Rudi Zadu. */
export const summaryPreview: Route<
  { recordId: string; preview: true },
  { ok: true; rated: boolean; people: { email: string; name: string; fresh: boolean; zone?: boolean }[] }
> = route('POST', '/api/showing-day/summary-out');
export const summaryOut: Route<{ recordId: string; preview?: boolean }, { ok: true } & MailedOut> = route(
  'POST',
  '/api/showing-day/summary-out',
);
/** The same for what buyers said, to the agents of the homes; each reads of their own homes, and no buyer's name. */
export const feedbackPreview: Route<
  { recordId: string; preview: true },
  { ok: true; agents: { name: string; email: string; homes: string[]; fresh: boolean }[] }
> = route('POST', '/api/showing-day/feedback-out');
export const feedbackOut: Route<{ recordId: string; preview?: boolean }, { ok: true } & MailedOut> = route(
  'POST',
  '/api/showing-day/feedback-out',
);

/** One home of a day, under an id that never changes. */
export interface Stop extends Partial<
  Record<'address' | 'town' | 'headline' | 'blurb' | 'sub' | 'price' | 'beds' | 'baths' | 'listingId' | 'listingType' | 'photo', string>
> {
  id: string;
  /** `HH:MM`. */
  at?: string;
  mins?: number;
  /** The listing's agent. */
  agentContactId?: string;
}

/** What a day's buyers are asked about each home. Keys and option values are made once and then stay, for answers stand under them. */
export interface Question {
  key: string;
  label: string;
  kind: 'chips' | 'scale' | 'text';
  /** In the user's list of questions: a new day asks it unprompted. */
  on?: boolean;
  /** Of a scale, which begins at 1. */
  max?: number;
  /** Of chips, the best first. */
  options?: { v: string; l: string }[];
}

export const breakKinds = ['coffee', 'lunch', 'break'] as const;
/** Time between two homes; never a stop, for every stop is a home that is rated. */
export interface Break {
  kind: (typeof breakKinds)[number];
  label?: string;
  mins?: number;
  /** How many homes come before it. */
  after: number;
}

export const confirmStates = ['to-ask', 'confirmed', 'declined'] as const;
export type ConfirmState = (typeof confirmStates)[number];

/** Another agent who shows one of the user's listings. */
export type Hosted = Partial<
  Record<'agentName' | 'brokerage' | 'agentPhone' | 'agentEmail' | 'status' | 'notes' | 'source', string> & {
    /** As it was booked, which may be words. */
    time: string;
  }
>;

/** A day on which the user takes buyers to several homes; with `hosted`, a showing that another agent booked. */
export interface ShowingDay extends BaseRecord {
  name?: string;
  /** `YYYY-MM-DD`, and the first stop's time. */
  date?: string;
  time?: string;
  status?: string;
  stops?: Stop[];
  /** Homes that were taken off after the page was published. */
  leftStops?: Stop[];
  /** Of the stops, by which the days of a home are found without their pictures being read. */
  listingIds?: string[];
  /** What the listing's agent answered, by stop. */
  confirm?: { [stopId: string]: { status: ConfirmState; at?: string } };
  breaks?: Break[];
  /** What the agent notes for themselves, by stop; it never leaves the app. */
  stopNotes?: { [stopId: string]: string };
  questions?: Question[];
  /** The agent whose day it is, and their company. The agent is never linked: who is linked comes along. */
  agentContactId?: string;
  agencyId?: string;
  hosted?: Hosted;
  hostedListingId?: string;
  /** Of its Vozi Zevir; kept when that is closed. */
  zevirToken?: string;
  zevirLinks?: { [contactId: string]: string };
  zevirAgentUrl?: string;
  zevirPreviewUrl?: string;
  /** What that page tells of the day since it was last published. */
  zevirShows?: string;
  /** What it asks since then. */
  zevirAsks?: string[] | undefined;
  zevirClosedAt?: string;
  zevirClearedAt?: string;
  /** The install that published it, and holds its key. */
  pageInstallId?: string | undefined;
  /** The agent's key on that page. */
  agentKey?: string;
  /** The computer from which this one took the page over. */
  zevirHandedFrom?: string;
  /** By contact, a mark of what they were last mailed: the agents what was said of their homes, the buyers their summary. */
  feedbackSent?: { [contactId: string]: string };
  summarySent?: { [contactId: string]: string };
  /** The day in words for its buyers' page, and what it was written from. */
  bzRecap?: { text?: string; hash?: string; at?: string };
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    showing_day: ShowingDay;
  }
}

/** A day whose Vozi Zevir was published, as the list of such pages shows it. */
export type ZevirRow = { id: string; people: string } & Record<
  'name' | 'date' | 'zevirToken' | 'zevirClosedAt' | 'zevirClearedAt' | 'zevirPreviewUrl',
  string
>;
/** The latest day first; those that were cleared from the list too. */
export const zevirDays: Route<object, { ok: true; days: ZevirRow[] }> = route('GET', '/api/showing-day/zevirs');

/** Takes the Vozi Zevirs of these days off that list, which closes them too, or puts them back. */
export const clearZevirs: Route<
  { id?: string; ids?: string[]; restore?: boolean },
  { ok: true; done: string[]; failed: { id: string; error: string }[] }
> = route('POST', '/api/showing-day/zevir-clear');
