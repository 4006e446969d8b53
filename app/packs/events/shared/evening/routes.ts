import { route, type Route } from '#core/shared/route.ts';
import type { Currency, Sums } from '#book/documents/shared/receipt.ts';

type ForEvent = { recordId: string };
/** Each failure is an address and why it was not reached. */
type Sent = { ok: true; sent: number; failed: string[] };
/** And of those who get it by themselves, who is not to be written to any more. */
type SentOrHeld = Sent & { held: string[] };

/** A cost without a receipt in the mailbox. */
export const addCost: Route<
  ForEvent & { what: string; amount: string },
  { ok: true; amount: number; currency: Currency; total: number; sums: Sums }
> = route('POST', '/api/events/cost');
/** `host`, `support`, or empty to take the role back. */
export const setTeamRole: Route<ForEvent & { personId: string; role: string }, { ok: true }> = route('POST', '/api/events/team-role');
/** Mails every host their own link to the check-in page. */
export const checkinInvite: Route<ForEvent, { ok: true; sent: number; hosts: number; failed: number }> = route(
  'POST',
  '/api/events/checkin-invite',
);
/** Mails every host who comes, where and when. */
export const hostBrief: Route<ForEvent, { ok: true; sent: number; hosts: string[]; failed: string[] }> = route(
  'POST',
  '/api/events/host-brief',
);
export const shareFeedback: Route<ForEvent, Sent & { to: string[] }> = route('POST', '/api/events/feedback-share');

export const eventRecap: Route<
  ForEvent & { includeCosts?: string | undefined },
  { ok: true; html: string; stats: { attended: number; noShow: number; score: number | null } }
> = route('GET', '/api/events/recap');
export const logRecap: Route<ForEvent & { includeCosts: boolean }, { ok: true; result: 'created' | 'updated' | 'same' }> = route(
  'POST',
  '/api/events/recap-log',
);
/** `to` holds the addresses as they were typed. */
export const sendRecap: Route<ForEvent & { to: string; message: string; includeCosts: boolean }, Sent> = route(
  'POST',
  '/api/events/recap-send',
);

export const eventSummary: Route<
  ForEvent,
  { ok: true; to: { name: string; email: string }[]; lastDay: string; subject: string; html: string }
> = route('GET', '/api/events/summary');
export const sendSummaryNow: Route<ForEvent, SentOrHeld> = route('POST', '/api/events/summary-send-now');

declare module '../event.ts' {
  interface EventRecord {
    /** The ids of those who get the summary. */
    summaryTo?: string[];
    /** The local day of the first one. */
    summaryFrom?: string;
    /** The local day of the last one, its time, and how many it reached. */
    summaryLastDay?: string;
    summaryLastAt?: string;
    summaryLastSent?: number;
    /** `none`, or the id of a person; usually the user, who sent the invites. */
    linkCreditTo?: string;
  }
}
