// What the seller sends the people of a published zone: the invite, and word of what is new.
import { route, type Route } from '#core/shared/route.ts';

export interface Undelivered {
  ref: string;
  email: string;
  error: string;
  /** They are not to be written to: no failure. */
  held?: boolean;
}

/** Invites readers by their addresses, each with a copy to the sender. */
export const inviteByAddress: Route<
  { id: string; recipients: { email: string; name?: string }[]; note?: string },
  { ok: true; sent: number; results: { email: string; ok: boolean; error?: string }[] }
> = route('POST', '/api/room/invite');
/** Invites readers by their references; with `resend` also those who were invited before. Answers `ok` when nothing went out, too. */
export const sendInvites: Route<
  { id: string; refs: string[]; resend?: boolean },
  { ok: true; sent: number; failed: number; skipped: { ref: string; email: string; reason: string }[]; errors: Undelivered[] }
> = route('POST', '/api/room/send-invites');
export const sendUpdate: Route<
  { id: string; refs: string[]; headline?: string; message?: string; docLabel?: string },
  { ok: true; sent: number; failed: number; errors: Undelivered[] }
> = route('POST', '/api/room/update');
/** Corrects a reader's address. Their link stays, and they count as not invited yet. */
export const correctReader: Route<{ id: string; ref: string; email: string }, { ok: true; email: string }> = route(
  'POST',
  '/api/room/viewer-email',
);
