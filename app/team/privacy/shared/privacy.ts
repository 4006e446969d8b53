import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** The reason that stands at what an erase does, also where a colleague's erase does it. */
export const erasedOnRequest = 'erased on request';
/** The same of who was not heard of for long: nobody asked for it, so a colleague who still works with them keeps them. */
export const erasedAfterPeriod = 'erased after the retention period';
export const isErase = (reason: string | undefined): boolean => reason === erasedOnRequest || reason === erasedAfterPeriod;

/** What an erase does with a row; `review` leaves it as it is for the user to decide. */
export const verdicts = ['delete', 'blank', 'scrub', 'review'] as const;
export type Verdict = (typeof verdicts)[number];

export interface PersonHit {
  /** The record type, or `address` where only an address is known. */
  type: string;
  id: string;
  name: string;
  email: string;
  company: string;
  title: string;
  note?: string;
}
export interface SubjectPerson {
  type: string;
  id: string;
  name: string;
  /** The first address; may be empty. */
  email: string;
  company: string;
}

export interface Sample {
  when?: string;
  text: string;
}
/** A whole row in the file that the person gets. */
export interface HeldRow {
  _what: Verdict;
  [field: string]: unknown;
}
/** One kind of record: how many of its rows get each verdict, and some of them. */
export interface Area<Row = Sample> extends Record<Verdict, number> {
  label: string;
  rows: Row[];
  /** Why rows are left for review. */
  why?: string;
}

export interface Report<Row = Sample> {
  ok: true;
  generatedAt: string;
  people: SubjectPerson[];
  addresses: string[];
  areas: Area<Row>[];
  /** What an erase on this computer doesn't reach, a sentence each. */
  elsewhere: string[];
  /** One of the addresses is the user's own. */
  own: boolean;
  /** How many tables could not be read; the report lacks what they hold. */
  errors: number;
}
export interface FullReport extends Report<HeldRow> {
  what: string;
}

/** How one request was handled; it holds keys of addresses, never an address. */
export interface Receipt extends BaseRecord {
  kind: 'export' | 'erase' | 'retention';
  at: string;
  by: 'user' | 'retention';
  who: string[];
  people: number;
  counts: Record<string, number>;
  /** The user's reference, or why the retention rule erased. */
  ref?: string;
  deleted?: number;
  blanked?: number;
  scrubbed?: number;
  left?: number;
  /** Filed documents deleted with their rows, and those left because they lie elsewhere or another row names them. */
  files?: number;
  filesLeft?: number;
  /** Rows that could not be changed, and tables that could not be read. */
  errors?: number;
  zones?: number;
}
export interface Erased {
  ok: true;
  receipt: Receipt;
  areas: Area[];
  elsewhere: string[];
}

/** A person by their record, or by an address alone. */
export interface Asked {
  id?: string;
  email?: string;
}
export const findPerson: Route<{ q: string }, { ok: true; hits: PersonHit[]; more: number }> = route('GET', '/api/privacy/find');
export const reportPerson: Route<Asked, Report> = route('POST', '/api/privacy/report');
export const exportPerson: Route<Asked, FullReport> = route('POST', '/api/privacy/export');
export const erasePerson: Route<Asked & { confirm: string; ref?: string }, Erased> = route('POST', '/api/privacy/erase');

export interface AddedAgain extends Omit<SubjectPerson, 'company'> {
  /** A day. */
  erasedAt: string;
}

/** Whom a colleague erased on request, while this install still holds mail or notes of its own user about them. */
export interface LeftPerson extends BaseRecord {
  /** The table that their record was in. */
  was: 'contact' | 'lead';
  at: string;
  /** What is left was looked at, and is the user's to erase. */
  isTold?: boolean;
}

export interface RetentionSettings {
  /** 0 keeps people until the user erases them. */
  months: number;
  /** `review` only lists who is due; `auto` erases them after the grace period. */
  mode: 'review' | 'auto';
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** `autoSince` is when `auto` was chosen: only from then on do the days of grace count. */
    privacyRetention: RetentionSettings & { autoSince?: string };
  }
}
export interface DuePerson extends SubjectPerson {
  /** The day on which the person was last part of anything. */
  last: string;
}
export interface AutoErase {
  at: string;
  people: number;
  ok: boolean;
}
export interface RetentionState extends BaseRecord {
  /** When a sweep first found each due person due. */
  firstDue: Record<string, string>;
  due: number;
  undated: number;
  lastSweepAt: string;
  lastAuto?: AutoErase | undefined;
  /** The restore after which the erases since the backup were last looked up. */
  putBackAt?: number | undefined;
}

export type ListedRequest = Pick<Receipt, 'id' | 'kind' | 'at' | 'by' | 'people'> &
  Required<Pick<Receipt, 'ref' | 'deleted' | 'blanked' | 'scrubbed' | 'left'>>;
export interface PrivacyStatus {
  ok: true;
  retention: RetentionSettings;
  periods: readonly number[];
  graceDays: number;
  due: number;
  undated: number;
  lastSweepAt: string;
  lastAuto: AutoErase | null;
  readded: AddedAgain[];
  /** Erased by a colleague, and still in what this install alone holds. */
  left: AddedAgain[];
  requests: ListedRequest[];
}
export const privacyStatus: Route<object, PrivacyStatus> = route('GET', '/api/privacy/status');
/** Lets a person be contacted who was added again after an erase. */
export const allowPerson: Route<{ id: string }, { ok: true }> = route('POST', '/api/privacy/allow');

/** What is not sent stays as it is. */
export const saveRetention: Route<{ months?: number; mode?: string }, { ok: true; due: number; months: number }> = route(
  'POST',
  '/api/privacy/retention',
);
export const duePeople: Route<object, { ok: true; list: DuePerson[]; total: number; undated: number }> = route('GET', '/api/privacy/due');
export const keepPeople: Route<{ ids: string[]; reason?: string; until?: string }, { ok: true; kept: number }> = route(
  'POST',
  '/api/privacy/keep',
);
export const eraseDue: Route<{ ids: string[]; confirm: string }, Erased & { people: number }> = route('POST', '/api/privacy/erase-due');

declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** By a colleague, on request; `isLeft` where the user's own mail or notes still name them. */
    person_erased: { was: string; id: string; isLeft?: boolean };
  }
}

/** What is noted on a person's record. */
interface PersonMarks {
  doNotContact?: boolean | undefined;
  /** When one of the person's addresses was erased, before the person was added again. */
  erasedBefore?: string | undefined;
  /** When the user allowed the person again. */
  erasedAllowed?: string;
  /** Stays past the retention period: for good, or until a day. */
  retentionKeep?: { at: string; reason: string; until: string };
}
declare module '#book/contacts/shared/contact.ts' {
  interface Contact extends PersonMarks {}
}
declare module '#book/leads/shared/lead.ts' {
  interface Lead extends PersonMarks {}
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    privacy_erased: BaseRecord & { at: string; by: Receipt['by'] };
    privacy_left: LeftPerson;
    privacy_request: Receipt;
    privacy_state: RetentionState;
  }
}
