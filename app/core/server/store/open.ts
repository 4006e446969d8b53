import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import type { Lite, Store, Write, WriteOptions } from '../store.ts';

export interface StoreHooks {
  onWrite?(write: Write): void;
}

export function openStore(dataDir: string, hooks: StoreHooks = {}): Store {
  const folder = join(dataDir, 'out', 'storage');
  mkdirSync(folder, { recursive: true });
  const path = join(folder, 'zovira.db');
  const db = new Database(path);
  db.pragma('journal_mode = WAL');
  db.exec('CREATE TABLE IF NOT EXISTS _links (from_id TEXT, to_id TEXT, PRIMARY KEY (from_id, to_id)) WITHOUT ROWID');
  const versions = new Map<string, number>();
  const known = new Set<string>();
  const table = (type: string): string => {
    const name = tableName(type);
    if (!known.has(name)) {
      db.exec(`CREATE TABLE IF NOT EXISTS "${name}" (id TEXT PRIMARY KEY, data TEXT NOT NULL DEFAULT '{}', updated_at TEXT NOT NULL DEFAULT (datetime('now')))`);
      known.add(name);
    }
    return `"${name}"`;
  };
  const bump = (type: string): unknown => versions.set(type, (versions.get(type) ?? 0) + 1);
  const get = (type: string, id: string): AnyRecord | null => {
    const row = db.prepare<[string], { data: string }>(`SELECT data FROM ${table(type)} WHERE id = ?`).get(id);
    return row ? JSON.parse(row.data) : null;
  };
  const getAll = (type: string): AnyRecord[] =>
    db.prepare<[], { data: string }>(`SELECT data FROM ${table(type)} ORDER BY rowid`).all().map((row) => JSON.parse(row.data));
  const put = async (type: string, record: AnyRecord, options: WriteOptions = {}): Promise<AnyRecord> => {
    if (!record.id) throw new Error('Record must have an id');
    const previous = get(type, record.id) ?? undefined;
    const now = new Date().toISOString();
    const written = { ...record, createdAt: previous?.createdAt ?? record.createdAt ?? now, updatedAt: now };
    db.prepare(`INSERT INTO ${table(type)} (id, data) VALUES (?, ?) ON CONFLICT (id) DO UPDATE SET data = excluded.data, updated_at = datetime('now')`).run(record.id, JSON.stringify(written));
    bump(type);
    hooks.onWrite?.({ action: previous ? 'update' : 'create', table: type, record: written, ...(previous && { previous }), actor: options.actor ?? 'user' });
    return written;
  };
  const findLite = (type: string, fields: readonly string[]): Lite[] =>
    getAll(type).map((record) => ({ id: record.id, ...Object.fromEntries(fields.map((field) => [field, record[field]])) }) as Lite);

  const store = {
    folder,
    path,
    get,
    getAll,
    find: async (type: string, query: object = {}) =>
      getAll(type).filter((record) => Object.entries(query).every(([key, value]) => record[key] === value)),
    findLite,
    findLiteIds: (type: string, fields: readonly string[], ids: readonly string[]) => findLite(type, fields).filter((row) => ids.includes(row.id)),
    findLiteWarm: async (type: string, fields: readonly string[]) => findLite(type, fields).length,
    findLeanIds: (type: string, ids: readonly string[]) => getAll(type).filter((record) => ids.includes(record.id)),
    text: (type: string, id: string) =>
      db.prepare<[string], string>(`SELECT data FROM ${table(type)} WHERE id = ?`).pluck().get(id) ?? null,
    texts: (type: string) => db.prepare<[], string>(`SELECT data FROM ${table(type)} ORDER BY rowid`).pluck().iterate(),
    count: (type: string) => db.prepare<[], number>(`SELECT count(*) FROM ${table(type)}`).pluck().get() ?? 0,
    put,
    async patch(type: string, id: string, fields: object, options?: WriteOptions) {
      const now = get(type, id);
      return now && put(type, { ...now, ...fields, id }, options);
    },
    async remove(type: string, id: string, options: WriteOptions = {}) {
      const previous = get(type, id);
      db.prepare(`DELETE FROM ${table(type)} WHERE id = ?`).run(id);
      bump(type);
      if (previous) hooks.onWrite?.({ action: 'delete', table: type, record: previous, actor: options.actor ?? 'user' });
    },
    async link(a: string, b: string) {
      db.prepare('INSERT OR IGNORE INTO _links VALUES (?, ?), (?, ?)').run(a, b, b, a);
    },
    async unlink(a: string, b: string) {
      db.prepare('DELETE FROM _links WHERE (from_id = ? AND to_id = ?) OR (from_id = ? AND to_id = ?)').run(a, b, b, a);
    },
    getLinked: (id: string) => db.prepare<[string], string>('SELECT to_id FROM _links WHERE from_id = ?').pluck().all(id),
    ensureTable: (type: string) => void table(type),
    tableVersion: (type: string) => versions.get(type) ?? 0,
    dropKept: () => 0,
    rawAll: (sql: string, params: readonly unknown[] = []) => db.prepare(sql).all(...params),
    rawRun: (sql: string, params: readonly unknown[] = []) => db.prepare(sql).run(...params).changes,
    rawExec: (sql: string) => void db.exec(sql),
    backupTo: async (to: string) => void (await db.backup(to)),
    close: () => void db.close(),
  };
  return store as unknown as Store;
}
