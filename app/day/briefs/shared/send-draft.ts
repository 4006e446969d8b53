import { route, type Route } from '#core/shared/route.ts';
import type { EmailSend } from '#mail/mailbox/shared/message.ts';

export type DraftSent =
  | { ok: true; eml?: false; /** It had gone before. */ already?: boolean }
  /** No mailbox can send from the user's address: nothing went, and these are the parts of a file to hand over. */
  | { ok: true; eml: true; to: string; subject: string; html: string; name: string };

/** Sends a stored draft from the user's address: signed, tracked and logged on the contact. */
export const sendDraft: Route<{ id: string }, DraftSent> = route('POST', '/api/brief/send-draft');

/** The draft never goes out, and neither do the follow-ups that were chained behind it. */
export const discardDraft: Route<{ id: string }, { ok: true; cancelledFollowups: number }> = route('POST', '/api/draft/discard');

export function isWaitingDraft(row: EmailSend | null): boolean {
  return row !== null && (row.status ? ['generated', 'pending', 'draft'].includes(row.status) : row.kind === 'auto_draft');
}
