import type { Config } from '#core/shared/config.ts';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { ImportedFile } from '../shared/import.ts';
import type { AnyMail, Email, EmailSend } from '../shared/message.ts';
import type {
  Accepted,
  Leaving,
  MailToSend,
  MailToWrite,
  NotSent,
  OutgoingMessage,
  SendAnswer,
  SendChoice,
  Sent,
} from '../shared/outgoing.ts';
import type { MailHtml } from '../shared/mail-html.ts';
import type { LoginTest } from '../shared/sending.ts';
import type { SyncAnswer } from '../shared/sync.ts';
import type { MailFiles } from './files/mail-files.ts';
import type { Bucket } from './filing/buckets.ts';
import type { BusyBlock, CalendarEvent } from './gmail/calendar.ts';
import type { MailContexts } from './filing/context.ts';
import type { accountOfColleagues } from './filing/colleagues.ts';
import type { aboutFor, partnerAt, partnerDomains } from './filing/partner-domain.ts';
import type { ResolveCompany } from './filing/resolve-memo.ts';
import type { MeetingTime, TeamsMeeting } from './graph/teams-meeting.ts';
import type { InboxLists } from './lists/inbox-lists.ts';
import type { MailIndexReaders } from './mail-index/keeper.ts';
import type { ParsedMessage } from './mime/parse-message.ts';
import type { MessageFile } from './mime/message-file.ts';
import type { DynamicsToken } from './oauth/microsoft-token.ts';
import type { SalesforceAccess } from './oauth/salesforce.ts';

export { findMail, type StoredMail } from './find-mail.ts';
export { plainOf } from './mime/strip-html.ts';

/** How other features take part in the mail that comes and goes. */
export interface MailHooks {
  /** Why a message must stay here; empty when it may go. */
  whyHeld?(message: Pick<MailToSend, 'purpose' | 'to'>, app: App): string | Promise<string>;
  /** Changes a message before it leaves the user's own mailbox; to throw stops it, with the error's sentence. */
  beforeSend?(message: MailToSend, app: App): MailToSend | Promise<MailToSend>;
  /** Changes a stored mail's HTML or text before a window shows it, or quotes it in another mail. */
  beforeShown?(written: string, app: App): string;
  /** A message has left the user's own mailbox. What fails here is logged. */
  onSent?(message: MailToSend, sent: Sent, app: App): unknown;
  /** What was this draft has been sent. What fails here is logged. */
  onDraftSent?(draftId: string, app: App): unknown;
  /** The user let this draft go. What fails here is logged. */
  onDraftDiscarded?(draftId: string, app: App): unknown;
  /** A mail was put on file by hand, or was there already; with its files as they came. What fails here is logged. */
  onImport?(mail: Email, files: readonly ImportedFile[], app: App): unknown;
  /** A received mail is on file for the first time; a first sync brings old ones too. What fails here is logged. */
  onInbound?(mail: Email, app: App): unknown;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    mail?: MailHooks;
  }
}

export interface AllMail {
  /** Every mail that went out or came in, each once. The list is the caller's own, its rows are shared: change none. */
  _allMailRows(): Promise<(EmailSend | Email)[]>;
}
export const allMail: Service<AllMail> = service('all mail');

export interface MailSync {
  /** Brings in what is new in every connected mailbox; answers `busy` at once while another call does. */
  _inboxSyncAll(config: Config): Promise<SyncAnswer>;
  /** The same, after the one that is under way: what came before this call is here then. */
  syncNow(config: Config): Promise<SyncAnswer>;
}
export const mailSync: Service<MailSync> = service('mail sync');

export interface MailFiling extends MailContexts {
  /** The company or partner that a mail belongs to; empty when there is none. Looks at an unchanged mail once. */
  _mailResolveCompanyMemo: ResolveCompany;
  aboutFor: typeof aboutFor;
  accountOfColleagues: typeof accountOfColleagues;
  partnerAt: typeof partnerAt;
  partnerDomains: typeof partnerDomains;
  /** Every company as it is stored, then every partner in the same shape. */
  _mailCompaniesPlusPartners(): Promise<(Company | Bucket)[]>;
}
export const mailFiling: Service<MailFiling> = service('mail filing');

/** The lists of the inbox: from the mail index while it is current, else worked out from the mail itself, with the same answers. */
export const inboxLists: Service<InboxLists> = service('inbox lists');
export const mailIndex: Service<MailIndexReaders> = service('mail index');

export interface AccountMail {
  email: Email[];
  email_send: EmailSend[];
}
/** The mails of an account and of these people, drafts too; also those that came before it was on file. */
export const accountMail: Service<(companyId: string, people?: readonly Contact[]) => Promise<AccountMail>> = service('mails of accounts');

/** How mails are read on the server; what needs no server stands in `shared/reading`. */
export interface MailReading {
  /** A mail's text or HTML, safe to stand in the app's own page. */
  _sanitizeEmailHtml(body: string): string;
  /** A stored mail as a window may show it, with the pictures that came along. */
  shownHtml(mail: AnyMail): MailHtml;
  textOfHtml(html: string): string;
  /** What a mail that goes out says where no HTML is drawn, with the addresses of its links. */
  plainOf(html: string): string;
  /** Takes the signatures that are marked in an HTML mail, and the user's own, out of its texts. */
  signatureCutter(html: string): (text: string) => string;
  /** The text of a stored mail, also where the record holds only its beginning. */
  wholeText(mail: AnyMail): string;
  /** What a stored mail says, without markup. */
  wordsOf(mail: AnyMail): string;
  /** What a message file of the app's own says, without the history it carries. */
  _emlBestBody(raw: string): { body: string; html: boolean };
  /** A message from its bytes, each part decoded by the charset that it names. */
  parseMessage(raw: Buffer): ParsedMessage;
  /** The whole text of an HTML mail, each block on a line of its own. */
  _emlStripHtml(html: string): string;
  /** Names of firms and products, in lower case, which no note or mail means as a person's. May be empty at first. */
  _noteNotPersonSet(): ReadonlySet<string>;
}
export const mailReading: Service<MailReading> = service('mail reading');

/** Messages as `.eml` files. */
export interface MessageFiles {
  read(this: void, raw: Buffer): MessageFile;
  write(this: void, message: OutgoingMessage): Promise<Buffer>;
  /** A file that a mail program is to send, with the pictures in its text as parts of it. */
  withPictureParts(this: void, eml: string): Promise<string>;
}
export const messageFiles: Service<MessageFiles> = service('message files');

export const mailFiles: Service<MailFiles> = service('mail files');

export type MailAction = 'read' | 'unread' | 'flag' | 'unflag' | 'archive' | 'unarchive' | 'delete' | 'undelete' | 'spam' | 'unspam';

export interface WriteBack {
  /** Does in the message's own mailbox what the user did to it here, a moment later and in one go with what else comes. */
  queue(message: Email | EmailSend, action: MailAction): void;
  /** A mailbox that could not be reached may answer again. */
  retry(): void;
}
export const writeBack: Service<WriteBack> = service('mailbox write-back');

/** Guards what the user did here against a mailbox that was read before it knew. */
export interface RecentWrites {
  queued(id: string): void;
  done(id: string): void;
  /** Whether a mail's state here is newer than what its mailbox said at `readAt`. */
  outranks(id: string, readAt: number): boolean;
}
export const recentWrites: Service<RecentWrites> = service('recent write-backs');

/** Usable access tokens of the connected accounts; each call fails with a sentence when the account is not connected. */
export interface Tokens {
  /** Another one than `refused`, which Google took no more. */
  _googleToken(refused?: string): Promise<string>;
  /** Of the Gmail client that the user registered. */
  gmailToken(): Promise<string>;
  _graphToken(): Promise<string>;
  /** Whether the Google sign-in may read and send mail. */
  _gmApiMailReady(config: Config): boolean;
}
export const tokens: Service<Tokens> = service('access tokens');

/** The primary calendar of a Google account, between two moments. */
export interface GoogleCalendar {
  freeBusy(accessToken: string, fromIso: string, toIso: string): Promise<BusyBlock[]>;
  listEvents(accessToken: string, fromIso: string, toIso: string): Promise<CalendarEvent[]>;
}
export const googleCalendar: Service<GoogleCalendar> = service('Google calendar');

export interface Sending {
  _resolveSendMethod(config: Config, requested?: string): SendChoice;
  /** The mailbox that a message will leave from, in lower case; empty when the settings name none. */
  leavesFrom(config: Config, message: Leaving): string;
  /** Sends from the user's own mailbox; never fails. Puts nothing on file. */
  _sendEmailDirect(config: Config, message: MailToSend): Promise<SendAnswer>;
  /** The message as a file that a mail program opens for sending. */
  asFile(config: Config, message: MailToWrite): Promise<string>;
  /** Tells the features that keep a draft in mind that it has gone, or that the user let it go. */
  draftSent(id: string): Promise<void>;
  draftDiscarded(id: string): Promise<void>;
  /** Sends through Gmail’s server from another mailbox than the user's own, such as a company's. */
  _smtpSendGmail(mailbox: { email: string; appPassword: string }, message: OutgoingMessage): Promise<Accepted | NotSent>;
  _smtpTestGmail(email: string, appPassword: string): Promise<LoginTest>;
  /** The link of an online meeting of the connected Outlook; never fails. */
  _graphTeamsMeeting(meeting: MeetingTime): Promise<TeamsMeeting>;
}
export const sending: Service<Sending> = service('mail sending');

/** The way into the CRM systems that the user connected; each call fails with a sentence when one is not. */
export interface CrmSignIns {
  /** For one Dynamics environment, named by its address. */
  _dynToken: DynamicsToken;
  /** `force` asks for a new access token, once the last was refused. */
  _sfToken(force?: boolean): Promise<SalesforceAccess>;
  /** Reads a path of the connected Salesforce. */
  _sfApi(path: string): Promise<unknown>;
}
export const crmSignIns: Service<CrmSignIns> = service('CRM sign-ins');
