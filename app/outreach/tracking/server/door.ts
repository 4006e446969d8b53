import { service, type Service } from '#core/server/feature.ts';
import type { Config } from '#core/shared/config.ts';
import type { MailPurpose, NotSent, SendAbout, Tracked } from '#mail/mailbox/shared/outgoing.ts';
import type { Refused } from '#core/shared/route.ts';
import type { QueuedMail, QueueOperations, QueueResult, SystemMail } from '../shared/hosted.ts';
import type { MailAsks } from '../shared/intent.ts';

export { postTo, type Failed } from './cloud-call.ts';
export { workTracks } from './work-tracks.ts';

export interface SendDescription extends SendAbout {
  to: string | readonly string[];
  subject: string;
  via: string;
  accountEmail?: string | undefined;
  /** When it will leave, for a mail that the cloud holds until then. The team hears of no such mail, for it may be taken back. */
  sendAt?: string | undefined;
}

/**
 * For mail that leaves by another way than the user's own mailbox, which does all this itself. The order is footer,
 * preparation, sending, record: the footer's link is an opt-out only once it is tracked.
 */
export interface TrackedSends {
  _unsubAppend(config: Config, html: string, to: string | readonly string[]): string;
  /** `trk` is null where the mail goes untracked. */
  _trackPrepare(config: Config, html: string): Promise<{ html: string; trk: Tracked | null }>;
  /** Never fails: the mail has gone. */
  _trackRecordSend(trk: Tracked | null | undefined, info: SendDescription): Promise<void>;
}
export const trackedSends: Service<TrackedSends> = service('tracked sends');

export interface ScannedClicks {
  /** Of so many sends with clicks, so many were clicked by a scanner. */
  suspect: number;
  rows: number;
  /** The contacts who never clicked anything themselves. */
  scanned: string[];
  /** How many signals were taken back now. */
  signals: number;
}
export interface TrackingFigures {
  /** Registers the signing key and brings in opens, clicks and opt-outs; one at a time, and it never throws. */
  sync(): Promise<{ ok: true; updated: number } | Refused>;
  /** Judges all clicks on file, those too that came before a colleague's gave the scanner away. */
  judgeAll(): Promise<ScannedClicks>;
}
export const trackingFigures: Service<TrackingFigures> = service('opens and clicks');

/** What a team hears of each mail that went out; without a feature that provides it, nothing. */
export interface TeamMail {
  _tsJournalEmailOut(info: SendDescription): unknown;
  _rsQueueMailAfterSend(info: SendDescription): unknown;
}
export const teamMail: Service<TeamMail> = service('the team’s share in sent mail');

export interface SystemMailer {
  /** Sends one mail through the product's relay, and not the user's mailbox; never throws. */
  _sendSystemEmail(config: Config, mail: SystemMail): Promise<{ ok: true } | NotSent>;
}
export const systemMail: Service<SystemMailer> = service('system mail');

export type QueueAnswer<Operation extends keyof QueueOperations> =
  | ({ ok: true } & QueueOperations[Operation][1])
  /** `lost`: no answer came, so nobody knows whether it was done. `notDeployed`: the service has no such queue. */
  | (Refused & { lost?: boolean; notDeployed?: boolean });
/** What became of one mail for the cloud; `isOffline` where that took none at all. */
export interface HandedMail extends QueueResult {
  /** It never left here: the person is not to be written to, as `error` says. */
  held?: boolean;
  isOffline?: boolean;
  lost?: boolean;
  notDeployed?: boolean;
}
/** The queue of the events service, which sends mail at its time while this computer may be off. Nothing here ever throws. */
export interface CloudQueue {
  /** Hands a mail over for its time, or has it sent at once. */
  hand(config: Config, operation: '/seqQueue' | '/seqSend', mail: QueuedMail & { purpose: MailPurpose }): Promise<HandedMail>;
  call<Operation extends '/seqFate' | '/seqCancel'>(
    config: Config,
    operation: Operation,
    fields: QueueOperations[Operation][0],
  ): Promise<QueueAnswer<Operation>>;
}
export const _seqCloud: Service<CloudQueue> = service('the cloud’s queue of mail');

export interface AskReader {
  /** Null when there is no such mail, or the AI gave no answer that can be read. */
  _mailAsksOne(id: string): Promise<MailAsks | null>;
  /** What was read of the first six within the time limit; the others are read on, for the next call. */
  _triageAsksFor(ids: readonly string[], limitMs?: number): Promise<{ [id: string]: MailAsks }>;
}
export const askReader: Service<AskReader> = service('what mails ask');

export interface DeadAddresses {
  /** Gives up an address that the mail server refused at once, and says so on its contact; true when they have another one. */
  giveUp(contactId: string, address: string, reason: string): Promise<boolean>;
}
export const deadAddresses: Service<DeadAddresses> = service('addresses that were refused');
