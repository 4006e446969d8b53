import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Opportunity } from '#book/deals/shared/opportunity.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import type { Note } from '#book/notes/shared/note.ts';
import type { EmailSend } from '#mail/mailbox/shared/message.ts';
import type { AccountBrief } from '../shared/account-brief.ts';
import type { ReplyWaiting } from '../shared/reply-triage.ts';

/** Reads a record when it is first asked for, and knows it from then on. */
export interface Lookup<Value> {
  get(id: string): Value | undefined;
  set(id: string, value: Value): void;
}

/** Who and where tasks are about. Made for one request: what is set on it is seen by nobody else. */
export interface TaskWho {
  peopleById: Lookup<Contact | Lead>;
  /** The names of companies. */
  coById: Lookup<string>;
  oppsById: Lookup<Opportunity>;
  notesById: Lookup<Note>;
  /** The name of any other record; empty for one that is gone. */
  recordName(type: string, id: string): string;
  nameOf(person: Contact | Lead): string;
}
/** Whom a task is about, and how that was found; empty texts where it is about nobody. */
export interface TaskLink {
  linkedType: string;
  linkedId: string;
  linkedName: string;
  company: string;
  via: string;
}
export interface TaskWhos {
  _taskWhoCtx(options?: Partial<Pick<TaskWho, 'nameOf'>>): TaskWho;
  _taskWhoWhere(task: Partial<Activity>, who: TaskWho): TaskLink;
}
export const taskWhos: Service<TaskWhos> = service('who tasks are about');

/** Mails that were written for the user and wait for a yes. */
export interface WaitingDrafts {
  /** Gives the number of follow-ups that were cancelled with it; null when the draft does not wait any more. */
  discard(id: string): Promise<number | null>;
  /** Leaves out those to a person whom a sequence writes to by now, or who may not be written to any more. */
  notStale<Row extends EmailSend>(rows: readonly Row[]): Promise<Row[]>;
  /** The unsent draft that answers a mail, whoever had it written. */
  answering(mailId: string): Promise<EmailSend | undefined>;
}
export const waitingDrafts: Service<WaitingDrafts> = service('the drafts that wait');

/** Whoever has one of these addresses, in lower case, or whose mail is filed under the company. */
export interface Senders {
  addresses: ReadonlySet<string>;
  companyId?: string;
}
export interface Replies {
  /** Their mails that wait for the user's answer, the newest first. */
  waiting(senders: Senders): Promise<ReplyWaiting[]>;
}
export const replies: Service<Replies> = service('the replies that wait');

/** Material on its way into the brief of an account, or of another record. */
export interface BriefItem {
  /** `transcript`, `document`, `zone`, `record`, `text`, `note`, `mail`, `clip`, … */
  kind: string;
  /** With `kind` it tells the same material again. */
  rec: { id: string } & { readonly [field: string]: unknown };
  /** ISO. */
  at: string;
  /** Of a long document: which of its parts this is, from 1. */
  part?: number;
}
export interface AccountBriefs {
  /** Has the AI merge new material into the brief, which is made when there is none. What was read before is skipped. */
  _briefFold(recordId: string, items: readonly BriefItem[]): Promise<AccountBrief | null>;
  /** Whether the brief is being written just now. */
  busy(recordId: string): boolean;
}
export const accountBriefs: Service<AccountBriefs> = service('account briefs');

export { _dealRecordLines } from './account/record-lines.ts';
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** What a line of work knows of one of its records beside the record's own fields, for the model that writes its brief. */
    briefLines?(type: string, record: AnyRecord, app: App): Promise<string[]>;
  }
}
