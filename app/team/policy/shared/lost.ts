import { route, type Route } from '#core/shared/route.ts';
import type { Wiped } from './leaving.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** When a snapshot of another computer's settings, its install id among them, was put back here. */
    restoredAt: string;
  }
}

/** A computer that the organization marked lost, as its administrators see it. Times are in milliseconds, 0 for not yet. */
export interface LostComputer {
  installId: string;
  name: string;
  email: string;
  by: string;
  at: number;
  erasedAt: number;
  rows: number;
  files: number;
  /** The install that carries on in its place; empty until one is named. */
  handTo: string;
  /** When its records were sent there, and how many. */
  restoredAt: number;
  records: number;
}

/** What the service answers to an install that asks whether it was marked. */
export interface WipeAnswer {
  wipe: boolean;
  by?: string;
  org?: string;
  orgName?: string;
  /** Comes back with the report. */
  nonce?: string;
  offboard?: unknown;
}
/** A book that one computer is to send to another. */
export interface RestoreOrder {
  lost: string;
  handTo: string;
}
/** What a lost computer left for the one that replaces it, sealed for the organization. */
export interface LeftBehind {
  lost: string;
  kept: string;
  /** Its records have been sent there. */
  isRestored: boolean;
}

export interface SentBook extends RestoreOrder {
  records: number;
  /** Those of them that were the lost computer's own. */
  own: number;
  links: number;
}
export type Restored =
  | { ok: true; done: SentBook[] }
  | { ok: true; skipped: string }
  | { ok: false; busy: true }
  | { ok: false; error: string };
export type HandedOver =
  | { ok: true; took: number; waiting: number }
  | { ok: true; skipped: string }
  | { ok: false; busy: true }
  | { ok: false; error: string };
export type Checked = { ok: true; wipe: boolean; wiped?: Wiped } | { ok: false; busy?: true; error?: string };

export interface LostState {
  ok: true;
  wiping: boolean;
  /** The erase of this run. */
  wiped: Wiped | null;
  lastCheck: string;
  lastError: string;
  restoring: boolean;
  lastRestore: { at: string; done: SentBook[] } | null;
}

export const lostState: Route<object, LostState> = route('GET', '/api/lost/state');
export const lostList: Route<object, { ok: true; lost: LostComputer[] }> = route('GET', '/api/org/admin/lost');
/**
 * Marks a computer lost, names the one that replaces it, or takes the mark back. One that belongs to another organization by now
 * is `kept`: it isn't erased.
 */
export const markLost: Route<{ installId: string; handTo?: string; cancel?: boolean }, { ok: true; handTo?: string; kept?: true }> = route(
  'POST',
  '/api/org/admin/lost-computer',
);
export const lostCheck: Route<object, Checked> = route('POST', '/api/lost/check');
export const lostWork: Route<object, { ok: true; restore: Restored; handOver: HandedOver }> = route('POST', '/api/lost/work');
