import type { App } from '#core/server/app.ts';
import { storedJson, type Reply } from '#core/server/reply.ts';
import { inThread } from '#core/server/thread.ts';
import type { Table } from '#core/shared/records.ts';
import type { DuplicatesJob } from './duplicates-thread.ts';

/** The groups of a large book are many: they are found, and written as text, in a thread of their own. */
export async function answerGroups({ store }: App, type: Table): Promise<Reply> {
  store.ensureTable(type);
  const job: DuplicatesJob = { op: 'groups', path: store.path, type };
  const groups = await inThread<DuplicatesJob, Uint8Array>(new URL('./duplicates-thread.ts', import.meta.url), job);
  return storedJson(['{"ok":true,"groups":', groups, '}']);
}
