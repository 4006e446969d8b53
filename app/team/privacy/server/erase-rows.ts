/** What an erase does to the rows that it was decided on. */
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { insideFolder } from '#core/server/inside-folder.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import type { Verdict } from '../shared/privacy.ts';
import type { ChangedRow } from './door.ts';
import { emptied, scrubDeep } from './scrub.ts';
import type { Subject } from './subject.ts';

export const historyTable = 'audit_log';

/** Takes the person out of the history, whose rows no other write may change. Of what went with them it keeps no value. */
export function clearHistory({ store }: App, row: AnyRecord, subject: Subject, removed: ReadonlySet<string>): void {
  const isAbout = subject.ids.has(String(row['entityId'] ?? '')) || removed.has(String(row['entityId'] ?? ''));
  const cleared = scrubDeep({ ...row, ...(isAbout && { entityName: '', changes: [] }) }, subject);
  store.rawRun('UPDATE audit_log SET data = ? WHERE id = ?', [JSON.stringify(cleared), row.id]);
}

/** What was done so far. */
interface Done {
  changed: ChangedRow[];
  files: number;
  filesLeft: number;
  errors: number;
}
export interface Eraser {
  /** The records that are gone. */
  removed: ReadonlySet<string>;
  /** False where it could not be done. */
  carryOut(table: TableName, row: AnyRecord, verdict: Verdict): Promise<boolean>;
}

export function makeEraser(app: App, subject: Subject, reason: string, done: Done): Eraser {
  const { store } = app;
  const actor = { actor: 'privacy', reason };
  const removed = new Set<string>();

  /** A message file that the app wrote, and nothing else that the row may name. */
  async function dropMessageFile(row: AnyRecord): Promise<void> {
    const path =
      /\.eml$/i.test(String(row['emlPath'] ?? '')) &&
      (await insideFolder(join(app.dataDir, 'out'), join(app.dataDir, String(row['emlPath']))));
    if (!path) return;
    await rm(path, { force: true });
    done.files += 1;
  }
  async function removeDocument(row: AnyRecord): Promise<void> {
    const filing = app.use(documentFiling);
    const path = await filing.pathOf(row.id);
    await filing.remove(row.id);
    if (path && !existsSync(path)) done.files += 1;
    else if (path || row['absPath']) done.filesLeft += 1;
  }
  async function change(table: TableName, row: AnyRecord, verdict: Verdict): Promise<void> {
    if (table === historyTable) return clearHistory(app, row, subject, removed);
    if (verdict === 'scrub') await store.put(table, scrubDeep(row, subject), actor);
    if (verdict === 'blank') await store.put(table, emptied(table, row, subject), actor);
    // A mail that the cloud holds comes back once it is cancelled; a row that is gone would let it leave.
    if (verdict === 'delete' && table === 'scheduled_email') await store.patch(table, row.id, { status: 'cancelled' }, actor);
    if (verdict === 'delete') await (table === 'document' ? removeDocument(row) : store.remove(table, row.id, actor));
    if (row['emlPath'] && verdict !== 'scrub') await dropMessageFile(row);
  }

  return {
    removed,
    async carryOut(table: TableName, row: AnyRecord, verdict: Verdict): Promise<boolean> {
      try {
        await change(table, row, verdict);
        done.changed.push({ table, id: row.id, verdict });
        if (verdict === 'delete') removed.add(row.id);
        return true;
      } catch (error) {
        done.errors += 1;
        app.log(`[privacy] a row of ${table} could not be changed: ${reasonOf(error)}`);
        return false;
      }
    },
  };
}
