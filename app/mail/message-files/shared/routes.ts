import { route, type Route } from '#core/shared/route.ts';
import type { EmailSend } from '#mail/mailbox/shared/message.ts';

/** A message file in the templates folder; `rel` is its path there. */
export interface TemplateFile {
  name: string;
  rel: string;
  full: string;
  /** What its name says of it. */
  title?: string;
  step?: number;
}
export interface TemplateText {
  subject: string;
  htmlBody: string;
  plainBody: string;
}
export const templateFiles: Route<object, { ok: true; templates: TemplateFile[] }> = route('GET', '/api/templates');
export const readTemplate: Route<{ rel: string }, { ok: true } & TemplateText> = route('GET', '/api/template');
export const writeTemplate: Route<{ rel: string } & TemplateText, { ok: true }> = route('POST', '/api/template');
export const newTemplate: Route<{ name: string; folder: string; subject: string; htmlBody: string }, { ok: true; rel: string }> = route(
  'POST',
  '/api/template/new',
);

export interface StoredMessage {
  ok: true;
  /** The whole file. */
  content: string;
  /** What it says, decoded; the HTML is cleaned. */
  preview: { subject: string; to: string; date: string; html: string };
}
/** `path` is a send's `emlPath`: a message file in the folder `out`. */
export const readEml: Route<{ path: string }, StoredMessage> = route('GET', '/api/read-eml');
export const openEml: Route<{ path: string }, { ok: true }> = route('POST', '/api/open-eml');

/** A send without its text. */
export type ListedSend = Pick<
  EmailSend,
  | 'id'
  | 'kind'
  | 'subject'
  | 'sentAt'
  | 'createdAt'
  | 'contactId'
  | 'contactName'
  | 'companyId'
  | 'email'
  | 'sequenceId'
  | 'sequenceName'
  | 'stepNum'
  | 'totalSteps'
> & { emlPath?: string };
export interface Sends {
  ok: true;
  sends: ListedSend[];
  sequenceNames: { [sequenceId: string]: string };
}
export const sendsForContact: Route<{ contactId?: string; email?: string }, Sends> = route('GET', '/api/email-sends-for-contact');
export const sendsForCompany: Route<{ companyId: string }, Sends> = route('GET', '/api/email-sends-for-company');
