import { service, type Service } from '#core/server/feature.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Email, EmailSend } from '#mail/mailbox/shared/message.ts';
import type { MailPurpose, MailToWrite, NotSent, OutgoingFile } from '#mail/mailbox/shared/outgoing.ts';
import type { CallTest, StartTest, StepRef, TestedStep, TestSummary } from '../shared/ab-test.ts';
import type { Claim, QueueStatus, ScheduledEmail } from '../shared/scheduled-email.ts';
import type { Sequence } from '../shared/sequence.ts';

export { peopleOnHold } from './held.ts';
export { cameBack, sharingAddress, whyHeld, whyNoMail } from './person.ts';

/** Every message that waits. Rows may also be written straight to the store: the queue hears of every write. */
export interface SendQueue {
  /** Queues a message, `pending` unless it says otherwise. */
  add(row: Omit<ScheduledEmail, 'id'> & { contactId: string; dueAt: string; id?: string }): Promise<ScheduledEmail>;
  /** Changes a row only while it has one of these statuses; null when it has none of them any more. What would end or hold a row that is being sent does so if it comes back unsent. */
  change(id: string, from: readonly QueueStatus[], fields: Partial<ScheduledEmail>): Promise<ScheduledEmail | null>;
  /** Cancels those of these rows that have not gone yet, and counts them. */
  cancel(rows: readonly { id: string }[], reason: string): Promise<number>;
  /** The same for steps: whom nothing more waits for is in their sequence no more. */
  endSteps(rows: readonly ScheduledEmail[], reason: string): Promise<number>;
  /** Calls off the open tasks that steps of these rows became. */
  endTasks(rows: readonly ScheduledEmail[]): Promise<void>;
  /** Cancels a contact's pending rows, and counts them. */
  cancelStepsFor(contactId: string, reason: string): Promise<number>;
  /** Holds a person's pending rows, with a note on them, and counts them. A reply (`replied`) or a booked call (`call booked`) leaves the sequences alone that don't stop on one. */
  _engPauseSequence(person: { type: string; rec: { id: string } }, reason?: string): Promise<number>;
}
export const sendQueue: Service<SendQueue> = service('the queue of scheduled sends');

/** To be called when a mail that waited for `row.dueAt` was put off: what waits behind it for the same person keeps its distance. */
export const distance: Service<(row: ScheduledEmail, atMs: number) => Promise<void>> = service('the distance between mails');

export interface QueueWorker {
  /** Sends what is due; returns at once while another pass runs, and never throws. */
  processScheduledEmails(): Promise<void>;
}
export const queueWorker: Service<QueueWorker> = service('the scheduled mail worker');

/** Brings in what people answered before something goes out by itself. False while the mailboxes can't be read: what waits may wait on. */
export const hearAnswers: Service<() => Promise<boolean>> = service('a look for answers');

/** `open`: it can't be told yet. `unknown`: it can't be told at all, and the message has probably arrived. */
export type Verdict = { was: 'sent'; copy: Email } | { was: 'unsent' | 'open' | 'unknown' };
/** Judges messages that were marked as being sent when the server stopped, by what the mailbox holds. */
export const claimJudge: Service<(claims: readonly (Claim | undefined)[]) => Promise<Verdict[]>> = service('what became of claimed mail');

export interface EnrolOptions {
  /** Also those who are in another sequence. */
  force?: boolean | undefined;
  /** Also those who only get the mail of an event, such as its reminders. */
  besideEvents?: boolean;
  /** The mailbox to send from, in place of the sequence's own. */
  fromAccount?: string | undefined;
  /** From when on the first step may go; from now when absent. */
  fromMs?: number;
}
export interface Enrolled {
  enrolled: number;
  blocked: number;
  /** Why each of the others was held back, by contact. */
  reasons: { [contactId: string]: string };
}
export interface Enrolment {
  /** Queues the steps for each who may be written to. Throws a `Refusal` when the sequence is gone or has no steps. */
  enroll(contactIds: readonly string[], sequenceId: string, options?: EnrolOptions): Promise<Enrolled>;
  /** Cancels the steps that wait for a contact, and counts them. */
  unenroll(contactId: string, reason: string): Promise<number>;
  /** To be called when the queued mails of another record were made over to a contact. */
  settleMerged(contactId: string): Promise<void>;
}
export const enrolment: Service<Enrolment> = service('enrolment in sequences');

/** `by` is who asks: `you` when absent. What can't be done is thrown as a `Refusal`. */
export interface AbTests {
  startTest(asked: StartTest & { by?: string }): Promise<TestedStep>;
  callTest(asked: CallTest & { by?: string }): Promise<TestedStep>;
  stopTest(asked: StepRef & { by?: string }): Promise<TestedStep>;
  /** Every test, judged by the sends of the last days. */
  list(days: number): Promise<TestSummary[]>;
}
export const abTests: Service<AbTests> = service('A/B tests of steps');

export type SentFollowUps = Record<'sent' | 'drafted' | 'failed' | 'waiting', number>;
export interface FollowUps {
  /** Sends the mails that are due, and with `withTodays` also those of later today. */
  sendDue(withTodays: boolean): Promise<SentFollowUps>;
}
export const followUps: Service<FollowUps> = service('follow-ups that are due');

export interface RenderedMail {
  purpose: MailPurpose;
  to: string;
  subject: string;
  /** With its footer, pixel and tracked links. */
  html: string;
  text: string;
}
/** The cloud's queue has the mail, had sent it already, or would not take it. */
export type HandOff =
  | { ok: true; cloudSendAt: string }
  | { ok: false; error: string; alreadySent?: boolean; sentAt?: string; messageId?: string };

/** What an event's invites depend on beyond what holds for any mail. */
export interface Invitation {
  /** Why nobody is invited now; empty while the event takes guests. */
  closed: string;
  /** Why this person is not: they have answered already. Empty for others. */
  answerOf(person: Contact): string;
}

/** What the queue asks of events. While no feature provides it, their mail goes out like any other and their steps have no date. */
export interface EventMail {
  /** The event that a sequence belongs to, and its day at local midnight when it has one that can be read. */
  eventOf(sequence: Sequence): { record: AnyRecord; date: Date | null } | null;
  /** For the sequence that invites to an event; null for any other. */
  invitationOf(sequence: Sequence): Promise<Invitation | null>;
  /** The event that a tracked mail went out for; null for any other mail. */
  eventOfTrack(trackId: string): Promise<{ type: string; id: string } | null>;
  /** Reads the seats of the events whose invites are among these rows. */
  prePull(due: readonly ScheduledEmail[]): Promise<unknown>;
  /** The fields that turn an invite into the waiting list's, or back; none where it stays as it is. */
  swap(row: ScheduledEmail): Promise<Partial<ScheduledEmail> | null>;
  /** What asks the guest how the event was, as HTML. */
  _evFeedbackFor(row: ScheduledEmail, contact: Contact): Promise<string | null>;
  /** Puts that above the signature of the rendered mail. */
  inject(html: string, block: string, signature: string): string;
  /** Whether a row is event mail, which goes through the relay when the settings say so. */
  isEventMail(row: ScheduledEmail): boolean;
  /** What goes with a mail that leaves from the user's own mailbox: the event's invitation, from this address. */
  filesFor(row: ScheduledEmail, to: string, from: string): OutgoingFile[];
  /** Under which name it leaves from there, and who gets the answers. */
  senderFor(row: ScheduledEmail): Pick<MailToWrite, 'fromName' | 'headers'>;
  /** How far ahead of its time the cloud's queue takes a mail. */
  handOffMs: number;
  /** Whether the cloud's queue should have the row now, which may be ahead of its time. */
  wants(row: ScheduledEmail, nowMs: number): boolean;
  hand(row: ScheduledEmail, mail: RenderedMail): Promise<HandOff>;
  /** Sends through the relay at once. */
  send(row: ScheduledEmail, mail: RenderedMail): Promise<{ ok: true; messageId?: string } | NotSent>;
  /** A row that the cloud holds was cancelled, held or taken back. */
  leftHanded(row: ScheduledEmail, stored: ScheduledEmail): unknown;
}
export const eventMail: Service<EventMail> = service('the mail of events');

export interface Effects {
  cancelled: number;
  held: number;
}

/** What a new outreach status of a contact does to the mails that wait for them. Every write of a status has its effect by itself. */
export interface StatusEffects {
  /** Cancels or holds the queued mails of these contacts, as the status asks. Never fails. */
  _statusStopSideEffects(status: string, contacts: readonly { id?: string }[]): Promise<Effects>;
  /** Waits for the effect of a contact's status that was just written. */
  after(contactId: string): Promise<Effects>;
}
export const statusEffects: Service<StatusEffects> = service('the effects of a status');

export interface Retried {
  ok: boolean;
  /** No address is left that the person may have. */
  exhausted?: boolean;
  error?: string;
}
export interface Bounced {
  /** The person has another address, and the mail goes there. */
  retargeted: boolean;
  exhausted: boolean;
  cancelled: number;
}
/** Addresses are often guessed, and a wrong guess comes back. */
export interface Bounces {
  /** Gives up the address that a contact's mail came back from, and sends that mail again to the next one. */
  retry(contactId: string): Promise<Retried>;
  /** Gives up an address for good. `send` is the mail that came back from it, where that is one of the app's. */
  handleBounce(contactId: string, address: string, send: EmailSend | null): Promise<Bounced>;
  /** The mails that the app sent to an address, the newest first. */
  sendsTo(address: string): Promise<EmailSend[]>;
  /** Cancels what waits for a person whose address is gone for good, event notices aside, and counts it. */
  cancelPending(contactId: string, reason?: string): Promise<number>;
  /** Has a mail that came back go out once more, to the address that the contact has by then. */
  _requeueBouncedStep(contact: { id: string }, lastSend: EmailSend | null): Promise<void>;
}
export const bounces: Service<Bounces> = service('mails that came back');

/** The opt-outs that colleagues recorded. */
export interface TeamStops {
  /** Marks those people here too, which cancels what waits for them; never throws. */
  bringIn(): Promise<void>;
}
export const teamStops: Service<TeamStops> = service('the organization’s stop list');
