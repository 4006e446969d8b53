import { route, type Route } from '#core/shared/route.ts';

export interface SyncAnswer {
  ok: boolean;
  /** A sync was running already, and this call did nothing. */
  busy?: true;
  /** Messages newly stored. */
  added: number;
  /** Stored messages whose empty body was filled in. */
  filled: number;
  /** Messages left in the mailbox because their sender is no contact. */
  skipped: number;
  bounces: number;
  /** `inIds` are the received messages newly stored. */
  inbox: { ok: boolean; count: number; inIds: string[] };
  sent: { ok: boolean; count: number };
  /** Why a part of the sync failed. */
  error?: string;
  /** Mailboxes that let the app in no more, or whose certificate has ended: only the user can mend that. */
  refused?: string[];
}

/** Brings in the new mail of every connected mailbox. */
export const syncRoute: Route<object, SyncAnswer> = route('POST', '/api/inbox/sync');
