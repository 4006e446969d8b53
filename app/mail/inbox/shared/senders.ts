import { route, type Route } from '#core/shared/route.ts';
import type { MutedSender } from '#mail/mailbox/shared/config.ts';

/** Hides the mail of an address, what is there and what will come; `hidden` counts what was there. */
export const muteSender: Route<{ email: string }, { ok: true; hidden: number }> = route('POST', '/api/inbox/mute');
export const mutedSenders: Route<object, { ok: true; muted: MutedSender[] }> = route('GET', '/api/inbox/muted');
/** Brings back what the mute hid, and nothing that was deleted. */
export const unmuteSender: Route<{ email: string }, { ok: true; shown: number }> = route('POST', '/api/inbox/unmute');

export type Learn = '' | 'sender' | 'domain';
/** Puts a message into a folder. What it teaches about its sender or their domain files other mail too, which `routed` counts. */
export const assignFolder: Route<{ emailId: string; folderId: string; learn?: Learn }, { ok: true; routed?: number }> = route(
  'POST',
  '/api/inbox/folder-assign',
);
