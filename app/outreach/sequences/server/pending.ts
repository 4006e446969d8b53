import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { typeOf, type QueueType } from '../shared/queue-routes.ts';

export interface PendingRow {
  id: string;
  /** Infinite for a row without a time that can be read. */
  dueMs: number;
  type: QueueType;
}

/** What is pending, the soonest first. The worker and the badge ask every minute; the queue is read only after a write. */
export const pendingRows: Service<() => Promise<readonly PendingRow[]>> = service('the pending rows of the queue');

export function makePendingRows({ store }: App): () => Promise<readonly PendingRow[]> {
  let kept: { version: number; rows: readonly PendingRow[] } | undefined;
  return async () => {
    const version = store.tableVersion('scheduled_email');
    if (kept?.version === version) return kept.rows;
    const rows: PendingRow[] = [];
    await eachInSteps(await store.findLiteSoon('scheduled_email', ['status', 'dueAt', 'sequenceId']), (row) => {
      if (row.status === 'pending') rows.push({ id: row.id, dueMs: Date.parse(String(row.dueAt)) || Infinity, type: typeOf(row) });
    });
    kept = { version, rows: await sortInSteps(rows, (a, b) => a.dueMs - b.dueMs || 0) };
    return kept.rows;
  };
}
