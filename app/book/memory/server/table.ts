import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import type { Tags } from '../shared/memory.ts';

/** What a build needs of a stored passage: neither its text nor its vector. */
export interface LightRow extends Pick<Tags, 'title' | 'date' | 'companyId' | 'company'> {
  /** Its place among the passages of its record, from 0. */
  n: number;
  hash: string;
  model: string;
}
export interface Passage extends Tags {
  n: number;
  text: string;
  hash: string;
}

/** A byte a number, scaled to the largest: closeness goes by direction alone, which this keeps within a percent. */
export function vecToBlob(vector: readonly number[]): Buffer {
  const largest = Math.max(...vector.map(Math.abs)) || 1;
  return Buffer.from(Int8Array.from(vector, (value) => Math.round((value / largest) * 127)).buffer);
}

/** The passages with their vectors: a side table, so that writing them is no news to anybody. */
export interface MemoryTable {
  lightRows(kind: string, refId: string): LightRow[];
  write(passages: readonly Passage[], vectors: readonly number[][], model: string): void;
  retag(tags: Tags): void;
  /** Puts a record's passages on another account. */
  refile(kind: string, refId: string, companyId: string): void;
  /** Removes a record's passages from the one numbered `from` on; gives their number. */
  removeRef(kind: string, refId: string, from?: number): number;
  /** The ids of the records that have passages, in pages. */
  refIds(kind: string): AsyncGenerator<string[]>;
  wipe(onProgress: (removed: number) => void): Promise<void>;
  read(id: number): Omit<Passage, 'hash'> | undefined;
  counts(): { kind: string; model: string; passages: number }[];
  /** The time of the last write that a build of this kind has seen, in the store's own form. */
  place(kind: string): string;
  savePlace(kind: string, at: string): void;
  /** Moves with every change that a search must see. */
  version(): number;
  invalidate(): void;
}
export const memoryTable: Service<MemoryTable> = service('the memory’s table');

const schema = `
  CREATE TABLE IF NOT EXISTS _memory (
    id INTEGER PRIMARY KEY AUTOINCREMENT, kind TEXT, refId TEXT, n INTEGER, hash TEXT, model TEXT,
    title TEXT, date TEXT, companyId TEXT, company TEXT, vec BLOB, text TEXT, UNIQUE (kind, refId, n));
  CREATE TABLE IF NOT EXISTS _memory_place (kind TEXT PRIMARY KEY, at TEXT) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS _memory_count (kind TEXT, model TEXT, passages INTEGER, PRIMARY KEY (kind, model)) WITHOUT ROWID;
  CREATE TRIGGER IF NOT EXISTS _memory_added AFTER INSERT ON _memory BEGIN
    INSERT INTO _memory_count VALUES (new.kind, new.model, 1) ON CONFLICT DO UPDATE SET passages = passages + 1;
  END;
  CREATE TRIGGER IF NOT EXISTS _memory_removed AFTER DELETE ON _memory BEGIN
    UPDATE _memory_count SET passages = passages - 1 WHERE kind = old.kind AND model = old.model;
  END;
  CREATE TRIGGER IF NOT EXISTS _memory_changed AFTER UPDATE OF model ON _memory BEGIN
    UPDATE _memory_count SET passages = passages - 1 WHERE kind = old.kind AND model = old.model;
    INSERT INTO _memory_count SELECT new.kind, new.model, 0 WHERE NOT EXISTS (SELECT 1 FROM _memory_count WHERE kind = new.kind AND model = new.model);
    UPDATE _memory_count SET passages = passages + 1 WHERE kind = new.kind AND model = new.model;
  END`;
const upsert = `
  INSERT INTO _memory (kind, refId, n, hash, model, title, date, companyId, company, vec, text)
  VALUES (:kind, :refId, :n, :hash, :model, :title, :date, :companyId, :company, :vec, :text)
  ON CONFLICT (kind, refId, n) DO UPDATE SET (hash, model, title, date, companyId, company, vec, text) = (:hash, :model, :title, :date, :companyId, :company, :vec, :text)`;
const page = 200;

export function makeMemoryTable({ store }: App): MemoryTable {
  store.sideExec(schema);
  let version = 0;
  const light = store.sidePrepare<LightRow>(
    'SELECT n, hash, model, title, date, companyId, company FROM _memory WHERE kind = ? AND refId = ?',
  );
  const all = <Row>(sql: string, ...values: unknown[]): Row[] => store.sidePrepare<Row>(sql).all(...values);
  function change(sql: string, ...values: unknown[]): number {
    const changed = store.sidePrepare(sql).run(...values);
    if (changed) version += 1;
    return changed;
  }

  return {
    lightRows: (kind, refId) => light.all(kind, refId),
    write(passages, vectors, model) {
      store.sideTransaction(() => passages.forEach((passage, at) => change(upsert, { ...passage, model, vec: vecToBlob(vectors[at]!) })));
    },
    retag: (tags) =>
      void change(
        'UPDATE _memory SET (title, date, companyId, company) = (:title, :date, :companyId, :company) WHERE kind = :kind AND refId = :refId',
        tags,
      ),
    refile: (kind, refId, companyId) =>
      void change('UPDATE _memory SET companyId = ? WHERE kind = ? AND refId = ?', companyId, kind, refId),
    removeRef: (kind, refId, from = 0) => change('DELETE FROM _memory WHERE kind = ? AND refId = ? AND n >= ?', kind, refId, from),
    async *refIds(kind) {
      for (let after: string | undefined = ''; after !== undefined; await pause()) {
        const rows: { refId: string }[] = all(
          `SELECT DISTINCT refId FROM _memory WHERE kind = ? AND refId > ? ORDER BY refId LIMIT ${page}`,
          kind,
          after,
        );
        after = rows.at(-1)?.refId;
        yield rows.map(({ refId }) => refId);
      }
    },
    async wipe(onProgress) {
      store.sideExec('DELETE FROM _memory_place');
      for (let removed = 0, last = page; last === page; await pause()) {
        last = change(`DELETE FROM _memory WHERE id IN (SELECT id FROM _memory LIMIT ${page})`);
        onProgress((removed += last));
      }
    },
    read: (id) =>
      all<Omit<Passage, 'hash'>>('SELECT kind, refId, n, title, date, companyId, company, text FROM _memory WHERE id = ?', id)[0],
    counts: () => all('SELECT kind, model, passages FROM _memory_count WHERE passages > 0'),
    // A place that lies ahead is from a clock that was wrong.
    place: (kind) => all<{ at: string }>(`SELECT at FROM _memory_place WHERE kind = ? AND at <= datetime('now')`, kind)[0]?.at ?? '',
    savePlace: (kind, at) => void store.sidePrepare('INSERT OR REPLACE INTO _memory_place VALUES (?, ?)').run(kind, at),
    version: () => version,
    invalidate: () => void (version += 1),
  };
}
