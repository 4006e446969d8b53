import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';
import type { Meeting } from '#day/calendar/shared/meeting.ts';
import type { PrepDoc, PrepView } from './prep-doc.ts';

/** The record that a meeting is with. */
export interface RecordRef {
  type: string;
  id: string;
  name: string;
  /** The company's name, and its id; a person may be on file without one. */
  company?: string;
  companyId?: string;
}
/** Somebody who was invited and is not of the user's own side. */
export interface External {
  email: string;
  name: string;
  domain: string;
  /** Empty for one who is not on file. */
  contactId: string;
  title: string;
  companyId: string;
  /** They will not come. */
  declined?: true;
}
export interface Match {
  rec: RecordRef | null;
  /** How it was found. */
  via?: 'record' | 'contact' | 'domain' | 'subject';
  external: External[];
  internalPeople: number;
  attendeeCount: number;
  broadcast: boolean;
  customer: boolean;
  /** To be prepared without being asked. */
  worth: boolean;
}

/** One run of a prompt. */
export interface PrepSection {
  name: string;
  /** Empty when it failed. */
  text: string;
  webSearch?: boolean;
  error?: string;
}
/** A meeting's prep; its id is that of the meeting. */
export interface MeetingPrep extends BaseRecord {
  meetingId: string;
  subject: string;
  startsAt: string;
  rec: RecordRef;
  sections: PrepSection[];
  /** The names of the prompts that were chosen. */
  prompts: string[];
  at: string;
  /** Made by the sweep. */
  auto: boolean;
  error: string;
  /** How often it failed in a row, while nothing came of it. */
  tries?: number;
  doc?: PrepDoc;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    meeting_prep: MeetingPrep;
  }
}

export interface MeetingCandidate extends Omit<Meeting, 'rec' | 'via' | 'attendeeCount'>, Match {
  /** A day without a time. */
  dateOnly?: boolean;
  prep: { ok: boolean; at: string; error: string; sections: PrepSection[]; tries?: number } | null;
}

export interface PrepSettings {
  /** Prepares customer meetings by itself. */
  auto: boolean;
  /** How far ahead, and how many at once and in a day. */
  hours: number;
  perSweep: number;
  perDay: number;
  /** The prompts to run, by name; without any, the one that is made for it. */
  prompts?: string[];
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    meetingPrep?: Partial<PrepSettings>;
  }
}

interface Done {
  ok: true;
}
export interface Candidates extends Done {
  meetings: MeetingCandidate[];
  settings: PrepSettings;
  /** What a prep would run now. */
  prompts: string[];
  library: { name: string; webSearch: boolean }[];
  calendarSyncedAt: string;
}
export const prepCandidates: Route<object, Candidates> = route('GET', '/api/meetings/prep-candidates');

/** That of a meeting, or the newest on a record. */
export const readPrep: Route<{ meetingId?: string; type?: string; id?: string }, Done & { prep: MeetingPrep | null }> = route(
  'GET',
  '/api/meetings/prep',
);
export interface PrepRequest {
  meetingId?: string;
  /** The record that it is with, where that is known. */
  type?: string;
  id?: string;
  name?: string;
  company?: string;
  title?: string;
  when?: string;
  prompts?: string[];
}
export type Prepared = Omit<MeetingPrep, 'doc'> & { doc?: Pick<PrepDoc, 'at' | 'via' | 'docId'> };
export const writePrep: Route<PrepRequest, Done & { prep: Prepared }> = route('POST', '/api/meetings/prep');
export const savePrepSettings: Route<Partial<PrepSettings>, Done & { settings: PrepSettings }> = route(
  'POST',
  '/api/meetings/prep-settings',
);

export interface CalendarStatus {
  ok: boolean;
  errors: string[];
  /** The new Outlook can't be asked; no calendar was published either; Outlook is not open; this system has none to ask. */
  newOutlook: boolean;
  noFeed: boolean;
  notRunning: boolean;
  unsupported: boolean;
}
export const syncCalendar: Route<object, Done & { calendar: CalendarStatus }> = route('POST', '/api/calendar/sync');

/** The next meeting with a record, and how far its prep is. */
export interface NextMeeting {
  meeting: { id: string; subject: string; startsAt: string; dateOnly: boolean; name: string } | null;
  prep: { ready: boolean; at: string; error: string } | null;
}

export const readPrepDoc: Route<{ meetingId: string; format?: string; print?: string }, Done & { doc: PrepView | null }> = route(
  'GET',
  '/api/meetings/prep-doc',
);
export const buildPrepDoc: Route<{ meetingId: string }, Done & { doc: PrepView }> = route('POST', '/api/meetings/prep-doc');
