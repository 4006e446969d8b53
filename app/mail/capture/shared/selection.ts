import { route, type Route } from '#core/shared/route.ts';
import type { CapturedContact } from './capture.ts';

/** A text that came from another program, or from the clipboard, and waits to be filed. */
export interface PendingCapture {
  /** An in-app chooser has none. */
  id?: string;
  text: string;
  /** The program that it came from. */
  app?: string;
}
/** A text without the blanks around it. A tab at its beginning is the empty first cell of a table, and stays. */
export function withoutEnds(text: string): string {
  return text.replace(/^[^\S\t]+/, '').trimEnd();
}
declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** A text came in, or was filed: the windows look again. */
    capture_pending: { count: number };
  }
}

export const captureSelection: Route<{ text: string; app: string }, { ok: true; id: string }> = route('POST', '/api/capture/selection');
export const pendingCaptures: Route<object, { ok: true; captures: PendingCapture[]; count: number }> = route('GET', '/api/capture/pending');
/** `done` when it was filed, `dismissed` when the user closed it. */
export const resolveCapture: Route<{ id: string; outcome: 'done' | 'dismissed' }, { ok: true }> = route('POST', '/api/capture/resolve');
/** Takes the highlighted text as its body, from the item in the Services menu. */
export const serviceCapture: Route<object, { ok: true }> = route('POST', '/api/capture/service');
export const installService: Route<object, { ok: true }> = route('POST', '/api/capture/install-service');

export interface AccountRef {
  id: string;
  name: string;
}
export interface FieldRow {
  key: string;
  label: string;
  value: string;
  /** What the account says now. */
  current: string;
  ai?: true;
}
export interface NewCompany {
  name: string;
  domain: string;
  url: string;
  phone: string;
  address: string;
}
export interface Profile {
  displayName: string;
  nameGuess: string;
  headline: string;
  profileUrl: string;
}
export interface CaptureSuggestion {
  account?: AccountRef;
  newCompany?: NewCompany;
  fields: FieldRow[];
  linkedin?: Profile;
  /** The contact whom the profile belongs to; `same` when it carries this profile already. */
  person?: AccountRef & { same: boolean };
  /** People with an address. */
  people: CapturedContact[];
  /** A table of people or companies. */
  list?: { rows: number; people: boolean; unread: string[] };
  /** A mail or an invitation that was pasted whole, or a date: it reads like a meeting. */
  meeting?: { subject: string; day: string };
  dealFields: FieldRow[];
  ai?: CaptureReading;
}
export const suggestCapture: Route<{ text: string }, { ok: true } & CaptureSuggestion> = route('POST', '/api/capture/suggest');

/** What the model reads in a text. */
export interface CaptureReading {
  skipped?: boolean;
  companyFields: Pick<FieldRow, 'key' | 'label' | 'value'>[];
  dealFields: Pick<FieldRow, 'key' | 'label' | 'value'>[];
  facts: string[];
}
export const readCapture: Route<{ text: string }, { ok: true } & CaptureReading> = route('POST', '/api/capture/ai');

/** Finds an account by its name. */
export const resolveAccount: Route<{ name: string }, { ok: boolean; id?: string; name?: string }> = route('GET', '/api/company/resolve');

export interface ListImport {
  text: string;
  /** Given to the companies that are made, and to those on file that say nothing. */
  source: string;
  /** Leaves out people who are at no account. */
  onlyKnown: boolean;
  createCompanies: boolean;
}
export interface ListImported {
  /** Accounts on file that the rows named, and those that were made. */
  matchedIds: string[];
  companyIds: string[];
  people: number;
  known: number;
  failed: number;
  leftOut: number;
}
export const importCapturedList: Route<ListImport, { ok: true } & ListImported> = route('POST', '/api/capture/import-list');

export interface ListActions {
  companyIds: string[];
  listId?: string;
  listName?: string;
  field?: string;
  value?: string;
  report?: { title: string };
}
export interface ListActed {
  ids: number;
  linked?: number;
  listCreated?: boolean;
  listId?: string;
  fieldSet?: number;
  field?: string;
  report?: { actions: { type: string; folderId?: string; docId?: string }[]; result: string };
}
export const actOnList: Route<ListActions, { ok: true } & ListActed> = route('POST', '/api/capture/list-actions');
