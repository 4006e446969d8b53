import { route, type Route } from '#core/shared/route.ts';
import type { AnsweredMail, FollowingMails, MailAttachment, ReplyStyle } from './compose.ts';

/** A mail as it stands in the composer. */
export interface WrittenDraft {
  to?: string | undefined;
  cc?: string | undefined;
  bcc?: string | undefined;
  subject?: string | undefined;
  /** The user's own writing as plain text, without the quote. */
  body?: string | undefined;
  /** All of the editor, signature and quote included. */
  bodyHtml?: string | undefined;
  companyId?: string | undefined;
  recordId?: string | undefined;
  fromAccount?: string | undefined;
  answers?: AnsweredMail | undefined;
  replyStyle?: ReplyStyle | undefined;
  followUps?: FollowingMails | undefined;
  /** Left out of a save while they are the same as at the last. */
  attachments?: MailAttachment[] | undefined;
}
declare module '#mail/mailbox/shared/message.ts' {
  interface EmailSend extends Pick<WrittenDraft, 'bodyHtml' | 'fromAccount' | 'answers' | 'replyStyle' | 'followUps'> {
    /** The message file that it was written to, within the data folder. */
    emlPath?: string;
    /** Of a draft: its last save. */
    edition?: string | undefined;
  }
}

export const newDraftPrefix = 'Draft-';
export interface DraftToSave extends WrittenDraft {
  id?: string | undefined;
  /** The composer has it from the server, or saved it before. */
  isStored?: boolean | undefined;
  /** Names this save: whoever writes, a point, and what tells it from their others. */
  edition?: string | undefined;
  /** The save that it goes on from. */
  after?: string | undefined;
}
/**
 * The answer names another id than the one sent when that mail was sent meanwhile, or was written on in another window, whose
 * words then stay as they are: `isTwin`.
 */
export const saveDraft: Route<DraftToSave, { ok: true; id: string; isTwin?: boolean }> = route('POST', '/api/drafts/save');

export interface WholeDraft extends WrittenDraft {
  id: string;
  kind: string;
  /** It was prepared for the user, and is signed as it opens. */
  unsigned: boolean;
  /** Its last save. */
  edition?: string | undefined;
}
export const readDraft: Route<{ id: string }, { ok: true; draft: WholeDraft }> = route('GET', '/api/drafts/read');

export interface WaitingDraft {
  id: string;
  status: string;
  /** `user_draft` when the user saved it; any other was prepared for them. */
  kind: string;
  to: string;
  subject: string;
  companyId: string;
  body: string;
  updatedAt: string;
}
/** The mails that wait to be sent, written by the user or for them; the latest first. A mode has its own side's. */
export const autoDrafts: Route<{ mode?: string }, { ok: true; drafts: WaitingDraft[] }> = route('GET', '/api/auto-drafts');

export interface WrittenMail {
  /** How it was written, where there are several to choose from. */
  label?: string;
  subject: string;
  /** Plain text. */
  body: string;
}
/** The AI writes the next message to these people, once or in up to three ways. */
export const mailVariants: Route<
  { to: string; subject?: string | undefined; body?: string | undefined; count?: number },
  { ok: true; variants: WrittenMail[] }
> = route('POST', '/api/email/variants');

/** The AI writes a mail from what the book holds about a record. */
export const draftEmail: Route<
  { entityType: string; entityId: string; intent?: string | undefined },
  ({ ok: true; shelf?: { sources: string[]; note: string } } & WrittenMail) | { ok: false; error: string; hint?: string }
> = route('POST', '/api/ai/draft-email');

export interface RecipientValues {
  firstName: string;
  lastName: string;
  company: string;
  companyUrl: string;
  companyId: string;
}
/** What is known of the first contact among these addresses; empty texts when there is none. */
export const recipientValues: Route<{ to: string }, RecipientValues> = route('GET', '/api/events/varctx');

export interface Folder {
  ok: true;
  path: string;
  parent: string;
  dirs: string[];
  files: { name: string; size: number }[];
}
/** A folder within the user's own; that one itself for an empty path. */
export const listFolder: Route<{ path?: string | undefined }, Folder> = route('GET', '/api/fs/list');
export const readLocalFile: Route<{ path: string }, { ok: true } & MailAttachment> = route('GET', '/api/fs/read');
