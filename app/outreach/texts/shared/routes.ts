import { route, type Route } from '#core/shared/route.ts';
import type { Document } from '#book/documents/shared/document.ts';
import type { Phone } from './phone.ts';

export const DEFAULT_DAILY_CAP = 40;

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The id of the Messages account that texts leave from; the main Apple ID when empty. */
    chatNotifyAccount: string;
    chatNotifyService: string;
    /** The most texts that sequences send in a day. */
    textDailyCap: number | string;
    /** The phone fields of the stored records have been put in their display form. */
    phonesFormatted: boolean;
  }
}
declare module '#core/shared/events.ts' {
  interface ServerEvents {
    /** Messages has texts that it had not at the last look. */
    new_texts: object;
  }
}
declare module '#book/notes/shared/note.ts' {
  interface Note {
    /** The texts that this note holds, so that none is logged twice. */
    smsIds?: string[];
  }
}

export interface TextedFile {
  id: string;
  name: string;
  mime: string;
  bytes: number;
  image: boolean;
  sticker: boolean;
  /** It is not on this Mac any more. */
  missing: boolean;
}
export interface TextLine {
  id?: string | undefined;
  at: string;
  fromMe?: boolean | undefined;
  text?: string | undefined;
  /** It has no words, or carries files. */
  attachment?: boolean | undefined;
}
export interface ThreadRow extends TextLine {
  id: string;
  service?: string;
  files?: TextedFile[];
}
export interface Thread {
  ok: true;
  platform: string;
  /** Whether the Messages database may be read. */
  canRead: boolean;
  name: string;
  phones: Phone[];
  phone: Phone | null;
  /** The oldest first. */
  rows: ThreadRow[];
  reason: '' | 'no number' | 'no-access' | 'unavailable';
  /** When they asked for no more texts; empty where only that they did is known. */
  stopped?: string | undefined;
}
/** `which` is the `key` of one of the contact's numbers. */
export const textThread: Route<{ contact: string; which?: string | undefined }, Thread> = route('GET', '/api/sms/thread');

interface Recipient {
  contactId: string;
  /** The contact's first number when absent. */
  phone?: string | undefined;
}
export const sendText: Route<Recipient & { text: string }, { ok: true; at: string }> = route('POST', '/api/sms/send');
export const sendTextedFile: Route<Recipient & { docId: string }, { ok: true; at: string }> = route('POST', '/api/sms/send-file');

export interface RecentText extends Required<Omit<TextLine, 'id'>> {
  contactId: string;
  name: string;
}
/** The newest line of each contact's conversation, the newest first. */
export const recentTexts: Route<object, { ok: true; texts: RecentText[] }> = route('GET', '/api/sms/recent');

export const logTexts: Route<
  { contactId: string; rows: TextLine[]; name?: string | undefined },
  { ok: true; logged: number; already: number; noteId?: string }
> = route('POST', '/api/sms/log');

export interface Home {
  id: string;
  type: string;
  label: string;
  propertyId?: string;
}
export const textableHomes: Route<object, { ok: true; homes: Home[] }> = route('GET', '/api/sms/homes');
export const homeSummary: Route<{ type: string; id: string }, { ok: true; text: string; address: string }> = route(
  'GET',
  '/api/sms/home-summary',
);

/** A picture comes as a JPEG to view, as a `thumb` or at `full` size; with `download` every file comes as it is stored. */
export const textedFile: Route<
  { id: string; thumb?: string | undefined; full?: string | undefined; download?: string | undefined },
  never
> = route('GET', '/api/sms/attachment');
export const keepTextedFile: Route<{ id: string; contactId?: string | undefined }, { ok: true; document: Document }> = route(
  'POST',
  '/api/sms/attachment/save',
);

export interface Group {
  ok: true;
  canRead: boolean;
  platform: string;
  people: { id: string; name: string; first: string; phone: string }[];
  /** Those without a number. */
  missing: { id: string; name: string }[];
  group: { guid: string; name: string } | null;
  rows: (ThreadRow & { who: string })[];
}
/** `contacts` are ids, joined by commas. */
export const groupThread: Route<{ contacts: string; limit?: string | undefined }, Group> = route('GET', '/api/sms/group');
/** Where Messages has no such group yet, it opens on a `draft` that the user sends there. */
export type GroupSent = { ok: true; people: number; skipped: string[] } & (
  | { mode: 'sent'; at: string }
  | { mode: 'draft'; canRead: boolean }
);
export const sendToGroup: Route<{ contacts: string | string[]; text: string }, GroupSent> = route('POST', '/api/sms/group/send');
