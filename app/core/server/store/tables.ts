import type { Statement } from 'better-sqlite3';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { Database } from './database.ts';
import { indexedValue } from './field-sql.ts';

/** One record type's table, its statements prepared once. */
export interface RecordTable {
  name: string;
  get(id: string): AnyRecord | null;
  text(id: string): string | null;
  write(id: string, data: string): void;
  remove(id: string): void;
  count(): number;
}

export type FieldsOfTables = Readonly<Record<string, readonly string[]>>;

export interface Tables {
  /** Null for a type of which nothing was ever saved. */
  find(type: string): RecordTable | null;
  /** The table, made when there is none. */
  ensure(type: string): RecordTable;
  version(type: string): number;
  bump(type: string): void;
  /** How often any of them was. */
  writes(): number;
  inUse(): Iterable<string>;
  /** Prepares the table's statements anew: it may have been dropped. */
  forget(type: string): void;
}

/** Reads a stored record; its row's id wins over the one inside. Null when the text is no record. */
export function parseRecord(id: string, data: string): AnyRecord | null {
  try {
    const record = JSON.parse(data) as AnyRecord | null;
    if (!record || typeof record !== 'object' || Array.isArray(record)) return null;
    return record.id === id ? record : { ...record, id };
  } catch {
    return null;
  }
}

/**
 * A record's text as it can be sent: as stored, unless the id inside is missing or another. The store writes the id
 * first, so a look at the beginning tells.
 */
export const sendable = `CASE WHEN substr(data, 1, 8 + length(id)) = '{"id":"' || id || '"' THEN data
  WHEN json_valid(data) AND json_type(data) = 'object' THEN json_set(data, '$.id', id) END`;

export function makeTables(db: Database, indexed: FieldsOfTables = {}): Tables {
  const open = new Map<string, RecordTable>();
  const versions = new Map<string, number>();
  let writes = 0;
  const exists = db.prepare<[string], number>(`SELECT 1 FROM pragma_table_info(?) WHERE name = 'data'`).pluck();

  function find(type: string): RecordTable | null {
    const known = open.get(type);
    if (known) return known;
    if (!exists.get(tableName(type))) return null;
    const table = prepareTable(db, type);
    open.set(type, table);
    return table;
  }
  function index(type: string): void {
    for (const field of indexed[type] ?? []) {
      db.exec(
        `CREATE INDEX IF NOT EXISTS "${type} by ${field}" ON "${type}" (${indexedValue(field)}) WHERE ${indexedValue(field)} IS NOT NULL`,
      );
    }
  }
  for (const type of Object.keys(indexed)) if (exists.get(tableName(type))) index(type);
  return {
    find,
    ensure(type) {
      const known = find(type);
      if (known) return known;
      db.exec(
        `CREATE TABLE IF NOT EXISTS "${tableName(type)}" (id TEXT PRIMARY KEY, data TEXT NOT NULL DEFAULT '{}', updated_at TEXT NOT NULL DEFAULT (datetime('now')))`,
      );
      index(type);
      const table = prepareTable(db, type);
      open.set(type, table);
      return table;
    },
    version: (type) => versions.get(type) ?? 0,
    bump(type) {
      writes += 1;
      versions.set(type, (versions.get(type) ?? 0) + 1);
    },
    writes: () => writes,
    inUse: () => open.keys(),
    forget: (type) => void open.delete(type),
  };
}

function prepareTable(db: Database, name: string): RecordTable {
  const data: Statement<[string], string> = db.prepare<[string], string>(`SELECT data FROM "${name}" WHERE id = ?`).pluck();
  const text = db.prepare<[string], string | null>(`SELECT ${sendable} FROM "${name}" WHERE id = ?`).pluck();
  const count = db.prepare<[], number>(`SELECT count(*) FROM "${name}"`).pluck();
  const remove = db.prepare<[string]>(`DELETE FROM "${name}" WHERE id = ?`);
  const write = db.prepare<[string, string]>(
    `INSERT INTO "${name}" (id, data) VALUES (?, ?) ON CONFLICT (id) DO UPDATE SET data = excluded.data, updated_at = datetime('now')`,
  );
  return {
    name,
    get(id) {
      const stored = data.get(id);
      return stored === undefined ? null : parseRecord(id, stored);
    },
    text: (id) => text.get(id) ?? null,
    write: (id, record) => void write.run(id, record),
    remove: (id) => void remove.run(id),
    count: () => count.get() ?? 0,
  };
}
