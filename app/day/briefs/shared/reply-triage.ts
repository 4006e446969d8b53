import { route, type Route } from '#core/shared/route.ts';

/** A received mail that waits for the user's answer. */
export interface ReplyWaiting {
  id: string;
  /** In lower case. */
  from: string;
  name: string;
  company: string;
  /** The contact or lead who wrote, and how many records share the address. */
  type: string;
  entId: string;
  shared: number;
  subject: string;
  snippet: string;
  date: string;
  category: string;
  categoryLabel: string;
  categoryColor: string;
  suggestion: string;
  /** An unsent draft that answers it; empty when there is none. */
  draftId: string;
  /** Null until the mail was read for what it asks. */
  asks: string[] | null;
  asksKind: string;
}
/** Whom and what a notice is about, once the reply has left its list. */
export const aboutReply = ({ name, from, subject }: ReplyWaiting): string => [name || from, subject].filter(Boolean).join(' · ');
export interface RepliesWaiting {
  ok: true;
  total: number;
  /** How many wait, by category. */
  summary: { [category: string]: number };
  /** The newest first. */
  items: ReplyWaiting[];
}
/** Of both sides, unless `mode` names work or life. */
export const replyTriage: Route<{ mode?: string | undefined }, RepliesWaiting> = route('GET', '/api/reply-triage');

// One address takes these; `action` tells them apart.
export const draftReply: Route<{ action: 'draft'; id: string }, { ok: true; draftId: string }> = route('POST', '/api/reply-triage/action');
/** Takes the reply off the list; the mail itself stays as it is. */
export const settleReply: Route<{ action: 'done'; id: string }, { ok: true }> = route('POST', '/api/reply-triage/action');

/** Keeps the reply off the list for so many days; with none, it waits again. */
export const snoozeReply: Route<{ action: 'snooze'; id: string; days: number }, { ok: true; until: string }> = route(
  'POST',
  '/api/reply-triage/action',
);
/** Somebody who was opted out, and the status that they had. */
export interface OptedOut {
  type: 'contact' | 'lead';
  id: string;
  status: string;
  /** How many mails that were to go to them were called off. */
  cancelled: number;
}
/** Nothing goes to the sender any more, and the reply leaves the list; gives those for whom that is new. */
export const optOutSender: Route<{ action: 'unsubscribe'; id: string }, { ok: true; optedOut: OptedOut[] }> = route(
  'POST',
  '/api/reply-triage/action',
);
/** Takes an opt-out back that was a slip; mails that it cancelled stay so. */
export const allowSender: Route<{ id: string; optedOut: OptedOut[] }, { ok: true }> = route('POST', '/api/reply-triage/allow');
/** `delete` hides the mails here; the mailbox keeps them. */
export const settleReplies: Route<{ ids: string[]; action: 'done' | 'delete' }, { ok: true; updated: number; missing: number }> = route(
  'POST',
  '/api/reply-triage/bulk',
);
