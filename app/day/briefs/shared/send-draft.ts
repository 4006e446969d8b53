import { route, type Route } from '#core/shared/route.ts';
import { wentAsFile, type EmailSend } from '#mail/mailbox/shared/message.ts';

export type DraftSent =
  | { ok: true; eml?: false; /** It had gone before. */ already?: boolean }
  /** No mailbox can send from the user's address: nothing went, and these are the parts of a file to hand over. */
  | ({ ok: true; eml: true } & MailToHandOver);

export interface MailToHandOver {
  to: string;
  subject: string;
  html: string;
  name: string;
  /** The mail that it answers. */
  answers?: { messageId: string; references: string };
}

/** Sends a stored draft from the user's address: signed, tracked and logged on the contact. */
export const sendDraft: Route<{ id: string }, DraftSent> = route('POST', '/api/brief/send-draft');

/** The draft never goes out, and neither do the follow-ups that were chained behind it. */
export const discardDraft: Route<{ id: string }, { ok: true; cancelledFollowups: number }> = route('POST', '/api/draft/discard');

export const waitingStatuses: readonly string[] = ['generated', 'pending', 'draft'];

export function isWaitingDraft(row: EmailSend | null): boolean {
  return row !== null && !wentAsFile(row) && (row.status ? waitingStatuses.includes(row.status) : row.kind === 'auto_draft');
}

/** A draft with its text as it is edited; `extracted` where that was taken out of a styled body. */
export interface ReviewedDraft {
  id: string;
  to: string;
  name: string;
  subject: string;
  bodyText: string;
  extracted: boolean;
  /** The user worked on it in the composer, which alone shows and sends all that is in it, such as its files. */
  inComposer: boolean;
}
export interface Variant {
  label: string;
  subject: string;
  body: string;
}
export const readBriefDraft: Route<{ id: string }, { ok: true; draft: ReviewedDraft }> = route('GET', '/api/brief/draft');
/**
 * Without `body` the text stays as it is, its styles too. `before` holds what the draft said when it was opened: one that
 * says something else by now is not replaced.
 */
export const saveBriefDraft: Route<
  { id: string; subject: string; body?: string | undefined; before?: { subject: string; body: string } | undefined },
  { ok: true }
> = route('POST', '/api/brief/draft');
export const scheduleDraft: Route<{ id: string; dueAt: string; subject: string; body?: string | undefined }, { ok: true }> = route(
  'POST',
  '/api/brief/schedule-draft',
);
/** Writes the draft again as it stands in the window, and stores nothing: `variants` asks for so many takes to choose from. */
export const regenerateDraft: Route<
  { id: string; note: string; variants?: number | undefined; subject?: string | undefined; body?: string | undefined },
  { ok: true; draft?: { subject: string; body: string }; variants?: Variant[] }
> = route('POST', '/api/brief/regenerate');
