import type { App } from '#core/server/app.ts';
import type { TableName } from '#core/shared/records.ts';
import type { SearchHit } from '../shared/search-all.ts';
import { _makeFtsSync, forget, type FtsSync } from './fts-sync.ts';
import { _FTS_SOURCES, _ftsDocFor, _ftsResultRow, excerpt, type SearchText } from './search-text.ts';

export interface Search {
  _ftsEnsure(): boolean;
  _ftsSync(force?: boolean): Promise<number>;
  /** The records that hold every word of the term, its words taken as beginnings. */
  find(term: string): Promise<SearchHit[]>;
  forget(table: string, id: string): void;
}
interface Found extends SearchText {
  id: string;
  table: TableName;
}

const most = 20;
/** How long a search waits for the index to take in what was just written. */
const patienceMs = 100;

export function makeSearch(app: App): Search {
  const { store } = app;
  let usable: boolean | undefined;
  let syncer: FtsSync | undefined;
  let indexed = '';

  const versions = (): string => _FTS_SOURCES.map((source) => store.tableVersion(source)).join('.');

  function _ftsEnsure(): boolean {
    if (usable !== undefined) return usable;
    try {
      store.rawExec(`CREATE VIRTUAL TABLE IF NOT EXISTS search_fts USING fts5 (title, body, rid UNINDEXED, rtype UNINDEXED, prefix = '2 3');
        INSERT INTO search_fts (search_fts, rank) VALUES ('automerge', 0)`);
      return (usable = true);
    } catch (error) {
      app.log(`[fts] FTS5 unavailable — falling back to LIKE scan: ${error instanceof Error ? error.message : error}`);
      return (usable = false);
    }
  }

  const theSyncer = (): FtsSync =>
    (syncer ??= _makeFtsSync({
      sql: store,
      sources: _FTS_SOURCES,
      docFor: _ftsDocFor,
      hasTable(table) {
        store.ensureTable(table);
        return true;
      },
      log: (line) => app.log(`[fts] ${line}`),
    }));

  async function _ftsSync(force = false): Promise<number> {
    if (!_ftsEnsure()) return 0;
    const before = versions();
    const total = await theSyncer().sync(force);
    indexed = before;
    return total;
  }

  async function freshen(): Promise<void> {
    if (indexed === versions()) return;
    const late = new Promise((over) => setTimeout(over, patienceMs).unref());
    await Promise.race([_ftsSync().catch((error) => app.log(`[fts] ${error}`)), late]);
  }

  function matches(words: string[]): Found[] {
    const all = words.map((word) => `"${word}"*`).join(' ');
    const newest = (match: string): Found[] =>
      store.rawAll<Found>(
        `SELECT rid AS id, rtype AS "table", title, body FROM search_fts WHERE search_fts MATCH ? ORDER BY rowid DESC LIMIT ${most}`,
        [match],
      );
    const titled = newest(`title : (${all})`);
    if (titled.length === most) return titled;
    const known = new Set(titled.map(({ table, id }) => `${table}/${id}`));
    return [...titled, ...newest(all).filter(({ table, id }) => !known.has(`${table}/${id}`))].slice(0, most);
  }

  function scan(words: string[]): Found[] {
    const held = words.map(() => "data LIKE '%' || ? || '%'").join(' AND ');
    return _FTS_SOURCES
      .flatMap((table) => {
        store.ensureTable(table);
        const rows = store.rawAll<{ data: string }>(`SELECT data FROM "${table}" WHERE ${held} ORDER BY rowid DESC LIMIT ${most}`, words);
        return rows.map(({ data }) => ({ table, id: JSON.parse(data).id, ..._ftsDocFor(table, JSON.parse(data)) }));
      })
      .slice(0, most);
  }

  return {
    _ftsEnsure,
    _ftsSync,
    async find(term) {
      const words = term.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
      if (words.join('').length < 2) return [];
      await freshen();
      const found = _ftsEnsure() ? matches(words) : scan(words);
      const records = new Map(
        [...Map.groupBy(found, ({ table }) => table)].flatMap(([table, hits]) =>
          store
            .findLeanIds(
              table,
              hits.map(({ id }) => id),
            )
            .map((record) => [`${table}/${record.id}`, record]),
        ),
      );
      return found.flatMap(({ table, id, title, body }) => {
        const record = records.get(`${table}/${id}`);
        return record ? [_ftsResultRow(table, record, title, excerpt(body, words))] : [];
      });
    },
    forget(table, id) {
      if (!_FTS_SOURCES.some((source) => source === table) || !_ftsEnsure()) return;
      theSyncer();
      forget(store, table, id);
    },
  };
}
