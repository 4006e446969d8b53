import type { Config } from '#core/shared/config.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

export interface SupportRequest {
  type?: string | undefined;
  subject?: string | undefined;
  details?: string | undefined;
  severity?: string | undefined;
  /** Where support is to answer. */
  email?: string | undefined;
  /** Where in the app it was filed. */
  page?: string | undefined;
  /** The last `logLines` lines of the app's log go with the mail; 200 when not said. */
  includeLog?: boolean | undefined;
  logLines?: number | undefined;
}
export interface Ticket extends BaseRecord, SupportRequest {
  status?: 'open' | 'resolved' | '';
  /** The relay accepted the mail. */
  emailed?: boolean;
}

export type KbKind = 'faq' | 'wiki';
export interface KbEntry extends BaseRecord {
  kind?: KbKind;
  title?: string;
  body?: string;
  tags?: string;
  /** Other names of the title and the body. */
  q?: string;
  a?: string;
  /** Of the one row that tells which seeded set is stored. */
  ver?: number;
}

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    support_ticket: Ticket;
    support_kb: KbEntry;
  }
}
declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The inbox that requests are mailed to, where the user chose it; emptied, they stay on this computer. */
    supportEmail: string;
    /** Where the maker reads requests, as the cloud tells. */
    makerEmail: string;
  }
}
export const supportInbox = ({ supportEmail, makerEmail }: Config): string => (supportEmail ?? makerEmail ?? '').trim();

export const titleOf = ({ title, q }: KbEntry): string => title || q || '';
export const bodyOf = ({ body, a }: KbEntry): string => body || a || '';

export interface Filed {
  ok: true;
  emailed: boolean;
  /** Nobody has entered where support is reached, so trying again is in vain. */
  lacksAddress?: boolean;
  ticket: Ticket;
}
/** Keeps the request on this computer, then mails it. */
export const fileTicket: Route<SupportRequest, Filed> = route('POST', '/api/support/ticket');
/** Mails a request that could not be mailed when it was filed. */
export const mailTicket: Route<{ id: string }, { ok: true }> = route('POST', '/api/support/ticket-mail');
/** The newest first. */
export const listTickets: Route<object, { ok: true; tickets: Ticket[] }> = route('GET', '/api/support/tickets');

export const listKb: Route<object, { ok: true; items: KbEntry[] }> = route('GET', '/api/support/kb');
export const addToKb: Route<{ kind: KbKind; title: string; body: string }, { ok: true }> = route('POST', '/api/support/kb');
export const removeFromKb: Route<{ id: string }, { ok: true }> = route('POST', '/api/support/kb-delete');

export interface Source {
  label: string;
  /** The screen that it tells of. */
  panel?: string;
}
export interface SupportAnswer {
  ok: true;
  /** In Markdown. */
  answer: string;
  /** The library had something. */
  answered: boolean;
  sources: Source[];
}
export const askSupport: Route<{ q: string; panel: string; recordType: string; page: string }, SupportAnswer> = route(
  'POST',
  '/api/support/ask',
);
