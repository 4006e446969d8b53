import type { BaseRecord } from '#core/shared/records.ts';
import { route, type Refused, type Route } from '#core/shared/route.ts';

/** The living summary of a conversation. It is stored under the latest message that it tells of. */
export interface ThreadSummary extends BaseRecord {
  threadKey: string;
  /** A lead, then items that begin with `[ ]` or `[x]`. */
  summary: string;
  latestId: string;
  /** Of what the account had on file when it was written. */
  factsHash?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    thread_summary: ThreadSummary;
  }
}

export interface Summarised {
  ok: true;
  /** Absent when there is none yet. */
  summary?: string;
  stale?: boolean;
  /** `record` when something was filed to the account since; else a message came. */
  staleReason?: 'record' | 'message';
  /** No AI is set up that could write one. */
  needsSetup?: boolean;
}

/** As of a generation: `shutOut` when no request would get through. */
export interface NotSummarised extends Refused {
  shutOut?: boolean;
}

/** Without `generate` it only reads what is stored, and spends no AI call. */
export const threadSummary: Route<{ messageIds: string[]; threadKey?: string; generate?: boolean }, Summarised | NotSummarised> = route(
  'POST',
  '/api/inbox/thread-summary',
);
export const messageSummary: Route<{ messageId: string }, { ok: true; summary: string }> = route('POST', '/api/inbox/summarize');
