import Database from 'better-sqlite3';
import { recordTablesSql } from '#core/server/store/record-tables.ts';
import { isTableName } from '#core/shared/records.ts';

/** The number of removed rows, by table. */
export type Removed = Record<string, number>;
export type CopyJob = { op: 'copy'; src: string; dest: string } | ({ op: 'scrub'; file: string } & Shared);
export interface Shared {
  /** The tables that hold nothing but what is shared. */
  syncTables: string[];
  /** The tables that keep a row for a record, such as its brief, and that row's id with `*` for the record's. */
  ownRows: [table: string, id: string][];
}

/** Runs in a worker thread, or on the server's own when none can start. */
export function runCopyJob(job: CopyJob): Removed {
  return job.op === 'copy' ? copyDatabase(job.src, job.dest) : scrubCopy(job.file, job);
}

/** Else the new file would keep second copies of rows in unused parts of its pages, where no later erase reaches them. */
const leaveNoRemains = (db: Database.Database): unknown => db.pragma('secure_delete = FAST');

/** One read transaction of its own: the copy is the database as it was at one moment, while the server goes on writing. */
function copyDatabase(src: string, dest: string): Removed {
  const db = new Database(src, { readonly: true });
  try {
    leaveNoRemains(db);
    db.prepare('VACUUM INTO ?').run(dest);
  } finally {
    db.close();
  }
  return {};
}

/** Leaves nothing of what colleagues shared: their records, the audit rows about them, and the indexes over them. */
function scrubCopy(file: string, shared: Shared): Removed {
  const db = new Database(file);
  try {
    db.pragma('journal_mode = DELETE');
    const removed = db.transaction(() => removeShared(db, shared))();
    // Deleting alone would leave fragments of the removed rows in the file.
    leaveNoRemains(db);
    db.exec('VACUUM');
    return removed;
  } finally {
    db.close();
  }
}

function removeShared(db: Database.Database, { syncTables, ownRows }: Shared): Removed {
  const removed: Removed = {};
  const note = (table: string, sql: string, ...values: string[]): void => {
    const count = db.prepare(sql).run(...values).changes;
    if (count) removed[table] = (removed[table] ?? 0) + count;
  };
  dropIndexes(db);
  db.exec('CREATE TEMP TABLE shared_record (type TEXT, id TEXT)');
  const isShared = `json_valid(data) AND ifnull(data ->> '$.syncedFromInstall', '') <> ''`;
  for (const table of db.prepare<[], string>(recordTablesSql).pluck().all().filter(isTableName)) {
    const which = syncTables.includes(table) ? '1' : isShared;
    db.prepare(`INSERT INTO shared_record SELECT ?, id FROM "${table}" WHERE ${which}`).run(table);
    note(table, `DELETE FROM "${table}" WHERE ${which}`);
  }
  for (const [table, id] of ownRows) {
    if (!hasTable(db, table)) continue;
    const which = `id IN (SELECT replace(?, '*', id) FROM shared_record)`;
    db.prepare(`INSERT INTO shared_record SELECT ?, id FROM "${table}" WHERE ${which}`).run(table, id);
    note(table, `DELETE FROM "${table}" WHERE ${which}`, id);
  }
  if (hasTable(db, 'sync_state')) {
    note(
      'sync_state',
      `DELETE FROM sync_state WHERE id IN ('recsync_cursor', 'corp_cursor', 'recsync_push', 'recsync_narrowed', 'org_members')`,
    );
  }
  if (hasTable(db, 'audit_log')) removeAuditRows(db, note);
  return removed;
}

/** The audit log repeats what each write changed, also of a shared record that was deleted here since. */
function removeAuditRows(db: Database.Database, note: (table: string, sql: string) => void): void {
  const record = `data ->> '$.entityType', data ->> '$.entityId'`;
  const bySync = `data ->> '$.actor' = 'sync'`;
  db.exec(`INSERT INTO shared_record SELECT ${record} FROM audit_log WHERE ${bySync} AND data ->> '$.action' = 'create'`);
  note('audit_log', `DELETE FROM audit_log WHERE ${bySync} OR (${record}) IN (SELECT type, id FROM shared_record)`);
}

/** Full-text and mail indexes repeat the text of records; the server builds a missing one again from what is left. */
function dropIndexes(db: Database.Database): void {
  const indexes = db.prepare<[], string>(
    `SELECT name FROM pragma_table_list WHERE schema = 'main' AND (type = 'virtual' OR type = 'table' AND name GLOB '_*' AND name <> '_links')`,
  );
  for (const name of indexes.pluck().all()) db.exec(`DROP TABLE "${name.replaceAll('"', '""')}"`);
}

function hasTable(db: Database.Database, name: string): boolean {
  return db.prepare(`SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?`).get(name) !== undefined;
}
