// Whom an event means to invite: people, lists, those yet to be found, and the companies that will be there.
import { route, type Route } from '#core/shared/route.ts';

type ForEvent = { recordId: string };

/** How far somebody's invitation has come. `prospect`: the event's invites never went their way. */
export type InviteStatus = 'registered' | 'replied' | 'sent' | 'queued' | 'cancelled' | 'bounced' | 'left' | 'prospect';

export interface Prospect {
  /** The contact's id. */
  id: string;
  name: string;
  email: string;
  company: string;
  jobTitle: string;
  status: InviteStatus;
}
/** Somebody wanted at the event who was not on file when they were put on a list. */
export interface ToFind {
  key: string;
  /** May be empty, as may the others. */
  name: string;
  jobTitle: string;
  company: string;
  city: string;
  state: string;
  /** The contact that they seem to be. */
  match?: { id: string; name: string };
}
export interface Prospects {
  ok: true;
  prospects: Prospect[];
  /** Empty until the page was published. */
  inviteSeqId: string;
  uninvitedIds: string[];
  wanted: ToFind[];
  /** How many were taken off, whom neither a list nor a search brings back. */
  removedCount: number;
  /** The lists whose members become prospects. */
  lists: { id: string; name: string; type: string }[];
}
/** Brings the members of the linked lists in first. */
export const eventProspects: Route<ForEvent, Prospects> = route('GET', '/api/events/prospects');

export interface ProspectChange extends ForEvent {
  /** Ids of contacts. */
  add?: string[];
  /** What waits to be sent to them is cancelled. */
  remove?: string[];
  /** Takes everybody off; what waits for them is sent all the same. */
  clearAll?: boolean;
  clearWanted?: boolean;
  /** Lets lists and searches bring back who was taken off. */
  resetRemoved?: boolean;
  /** The keys of those to be found no longer. */
  removeWanted?: string[];
}
export const changeProspects: Route<ProspectChange, { ok: true; cancelledSends?: number }> = route('POST', '/api/events/prospects');

/** Forgets who was invited, so that all can be invited anew; what was sent stays on file. */
export const resetProspects: Route<ForEvent, { ok: true; contacts: number; cancelled: number }> = route(
  'POST',
  '/api/events/prospects-reset',
);

export interface NearProspect extends Omit<Prospect, 'status'> {
  city: string;
  state: string;
  /** Whose place it is. */
  src: 'contact' | 'company';
  score: number;
}
export interface NearProspects {
  ok: true;
  /** Nothing was typed, and the event has no address. */
  noGeo?: boolean;
  city?: string;
  state?: string;
  contacts: NearProspect[];
}
/** Contacts around the event, or around a place that was typed, who have nothing to do with it yet. */
export const prospectsNearby: Route<ForEvent & { q?: string }, NearProspects> = route('GET', '/api/events/nearby');

/** What a row of a spreadsheet says of a person, by field: `email`, `name`, `company`, `city`, `personCity`… */
export type ProspectRow = { [field: string]: string };
export interface ProspectsImported {
  ok: true;
  /** Those who were no prospects before. */
  added: number;
  newContacts: number;
  newCompanies: number;
  /** Rows without an address. */
  skipped: number;
}
export const importProspects: Route<ForEvent & { rows: ProspectRow[] }, ProspectsImported> = route('POST', '/api/events/prospects-import');

/** A company that is linked to the event. */
export interface AttendingCompany {
  id: string;
  name: string;
  url: string;
  /** How many of its people are on file, and who. */
  contacts: number;
  contactIds: string[];
  owner: string;
  accountType: string;
}
export const attendingCompanies: Route<ForEvent, { ok: true; companies: AttendingCompany[] }> = route('GET', '/api/events/attending');

/** Companies by name, from one source: a text, a file, a filed report, or their ids. */
export interface AttendingChange extends ForEvent {
  text?: string;
  base64?: string;
  filename?: string;
  docId?: string;
  ids?: string[];
  /** The ids of those that will not be there. */
  remove?: string[];
  /** Makes companies of the names that none has. */
  create?: boolean;
}
export interface AttendingChanged {
  ok: true;
  matched: number;
  created: number;
  /** Those that were not on the event before. */
  linked: number;
  removed: number;
  unmatched: string[];
  /** The names of partners: those stand on the event only where they are put on it as such. */
  partners: string[];
  /** The ids of their people, who can be invited all the same. */
  partnerPeople: string[];
  companies: AttendingCompany[];
  note: string;
}
export const changeAttending: Route<AttendingChange, AttendingChanged> = route('POST', '/api/events/attending');

export interface ReportFile {
  id: string;
  filename: string;
  at: string;
}
/** What was filed in the folder Reports, the newest first. */
export const reportFiles: Route<object, { ok: true; files: ReportFile[] }> = route('GET', '/api/events/report-files');

export interface AttendingContacts extends ForEvent {
  /** `apollo` looks people up where a company has none on file; any other takes those on file. */
  mode: string;
  titles?: string;
  perCompany?: number;
  /** Counts for those who look up without a key of their own. */
  maxCompanies?: number;
}
export interface AttendingPeople {
  ok: true;
  prospectsAdded: number;
  /** How many are on the list now. */
  prospects: number;
  searched?: number;
  found?: number;
  imported?: number;
  /** Companies that gave nobody, each with the reason. */
  skipped?: string[];
}
/** Makes prospects of the people at the companies. */
export const addAttendingContacts: Route<AttendingContacts, AttendingPeople> = route('POST', '/api/events/attending-contacts');
