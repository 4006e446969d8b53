import { isTimeUp, pause } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import type { TableName } from '#core/shared/records.ts';
import type { SearchText } from './search-text.ts';

export type SideTables = Pick<Store, 'rawAll' | 'rawRun' | 'rawExec' | 'sideExec'>;
/** Which records an index holds, and with which of their texts. */
export interface Indexed {
  /** The index's table, and what the names of its side tables begin with. */
  name: string;
  side: string;
  sources(): readonly TableName[];
  fieldsOf(source: string): readonly string[];
  /** Those that users name themselves. A source is read anew when they change. */
  ownFieldsOf?(source: string): readonly string[];
  /** Null for a record that no search may find. */
  docFor(table: string, record: Record<string, unknown>): SearchText | null;
  /** The fields that may tell of when a record is; the first that does counts. Without them the last one indexed is the newest. */
  dates?: readonly string[];
}
interface Parts extends Indexed {
  sql: SideTables;
  /** Makes sure that the table is there; false leaves the source out. */
  hasTable(table: TableName): boolean;
  log(line: string): void;
  /** Lets others have their turn between two steps, when one is due. */
  breathe?(): unknown;
}
export interface FtsSync {
  /** Brings the index up to date and gives the number of records read; `force` reads every record again. */
  sync(force?: boolean): Promise<number>;
  /** Takes one record's text out of the index, by the row that holds it. */
  forget(source: string, id: string): void;
  /** The same for all that a table held. */
  forgetAll(source: string): void;
  /** Leaves no trace of what was taken out of the index. */
  clear(): Promise<void>;
}

/** Records are taken in the order they were written, so one pair tells how far a source has come. */
interface Place {
  at: string;
  id: string;
}
const start: Place = { at: '', id: '' };

/** A record that waits to be indexed, with the minute that it is of. */
interface Waiting {
  id: string;
  minute: number | null;
}

/** So many are put into order together. */
const chunk = 500;
/** From so many on, a pass is worth a line in the log. */
const many = 100;
/** So many rows are kept free for each minute. */
const rowsAMinute = 1000;

/** The order in which a source's records were written, without their data. Making it for a large table can't be done in steps. */
export function orderByWrite(sql: SideTables, source: string): void {
  const [lacking] = sql.rawAll(
    `SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?
      AND NOT EXISTS (SELECT 1 FROM sqlite_master WHERE type = 'index' AND name = ?)`,
    [source, `_fts_${source}`],
  );
  if (lacking) sql.sideExec(`CREATE INDEX "_fts_${source}" ON "${source}" (updated_at, id)`);
}

export function _makeFtsSync({
  sql,
  name,
  side,
  sources,
  fieldsOf,
  ownFieldsOf = () => [],
  docFor,
  dates,
  hasTable,
  log,
  breathe = pause,
}: Parts): FtsSync {
  let running: Promise<number> | undefined;
  // An index that keeps its place in `_place` has its rows in no order of their dates, and one that keeps it in `_reached`
  // lacks the names of files: both are read anew.
  sql.rawExec(`CREATE TABLE IF NOT EXISTS ${side}_rows (row INTEGER PRIMARY KEY, source TEXT, id TEXT, UNIQUE (source, id));
    CREATE TABLE IF NOT EXISTS ${side}_upto (source TEXT PRIMARY KEY, at TEXT, id TEXT) WITHOUT ROWID;
    DROP TABLE IF EXISTS ${side}_place;
    DROP TABLE IF EXISTS ${side}_reached`);

  const placeKey = (source: string): string => [source, ...ownFieldsOf(source)].join('\n');

  /** A clock that was ahead left times that no new write comes up to: they become now. */
  function placeOf(source: string): Place {
    const [place = start] = sql.rawAll<Place>(`SELECT at, id FROM ${side}_upto WHERE source = ?`, [placeKey(source)]);
    const [ahead] = sql.rawAll<{ place: number; rows: number }>(
      `SELECT ? > datetime('now') AS place, EXISTS (SELECT 1 FROM "${source}" WHERE updated_at > datetime('now')) AS rows`,
      [place.at],
    );
    if (ahead?.rows) sql.rawRun(`UPDATE "${source}" SET updated_at = datetime('now') WHERE updated_at > datetime('now')`);
    return ahead?.place ? start : place;
  }

  function savePlace(source: string, { at, id }: Place): void {
    sql.rawRun(
      `INSERT INTO ${side}_upto (source, at, id) VALUES (?, ?, ?) ON CONFLICT (source) DO UPDATE SET at = excluded.at, id = excluded.id`,
      [placeKey(source), at, id],
    );
  }

  function nextNames(source: string, place: Place): Place[] {
    return sql.rawAll<Place>(
      `SELECT updated_at AS at, id FROM "${source}" WHERE (updated_at, id) > (?, ?) ORDER BY updated_at, id LIMIT ${chunk}`,
      [place.at, place.id],
    );
  }

  function forget(source: string, id: string): void {
    const [old] = sql.rawAll<{ row: number }>(`DELETE FROM ${side}_rows WHERE source = ? AND id = ? RETURNING row`, [source, id]);
    if (old) sql.rawRun(`DELETE FROM ${name} WHERE rowid = ?`, [old.row]);
  }

  function forgetAll(source: string): void {
    sql.rawRun(`DELETE FROM ${name} WHERE rowid IN (SELECT row FROM ${side}_rows WHERE source = ?)`, [source]);
    sql.rawRun(`DELETE FROM ${side}_rows WHERE source = ?`, [source]);
  }

  /** Older ones first: the index takes its rows in their order far more quickly. */
  async function inOrder(source: string, names: readonly Place[]): Promise<Waiting[]> {
    if (!dates) return names.map(({ id }) => ({ id, minute: null }));
    const date = dates.map((field) => `nullif(json_extract(data, '$.${field}'), '')`).join(', ');
    const waiting: Waiting[] = [];
    for (const { id } of names) {
      const [found] = sql.rawAll<{ date: unknown }>(
        `SELECT coalesce(${date}, '') AS date FROM "${source}" WHERE id = ? AND json_valid(data)`,
        [id],
      );
      const minute = Math.floor(Date.parse(String(found?.date)) / 60_000);
      waiting.push({ id, minute: minute > 0 ? minute : null });
      await breathe();
    }
    return waiting.sort((a, b) => (a.minute ?? Infinity) - (b.minute ?? Infinity));
  }

  /** Rows stand in the order of their dates, so that a search takes the newest without looking at all that it found. */
  function freeRow(minute: number | null): number | null {
    if (minute === null) return null;
    for (let first = minute * rowsAMinute; ; first += rowsAMinute) {
      const end = first + rowsAMinute;
      const [taken] = sql.rawAll<{ last: number | null }>(`SELECT max(row) AS last FROM ${side}_rows WHERE row >= ? AND row < ?`, [
        first,
        end,
      ]);
      const row = (taken?.last ?? first - 1) + 1;
      if (row < end) return row;
    }
  }

  function index(source: string, { id, minute }: Waiting): void {
    const fields = [...new Set([...fieldsOf(source), ...ownFieldsOf(source)])].filter((field) => !/["\\]/.test(field));
    const values = fields.map((field) => `json_extract(data, ?) AS "${field}"`);
    const paths = fields.map((field) => `$."${field}"`);
    const [record] = sql.rawAll(`SELECT ${values.join(', ')} FROM "${source}" WHERE id = ? AND json_valid(data)`, [...paths, id]);
    if (!record) return;
    const text = docFor(source, record);
    if (!text) return forget(source, id);
    const { title, body } = text;
    const [old] = sql.rawAll<{ row: number } & SearchText>(
      `SELECT row, title, body FROM ${side}_rows JOIN ${name} ON ${name}.rowid = row WHERE source = ? AND id = ?`,
      [source, id],
    );
    const isInPlace = old && (minute === null || Math.floor(old.row / rowsAMinute) === minute);
    if (isInPlace && old.title === title && old.body === body) return;
    if (old) forget(source, id);
    const [added] = sql.rawAll<{ row: number }>(`INSERT INTO ${side}_rows (row, source, id) VALUES (?, ?, ?) RETURNING row`, [
      freeRow(minute),
      source,
      id,
    ]);
    sql.rawRun(`INSERT INTO ${name} (rowid, title, body, rid, rtype) VALUES (?, ?, ?, ?, ?)`, [added?.row, title, body, id, source]);
  }

  /** A full disk ends the transaction by itself. */
  function takeBack(): void {
    try {
      sql.rawExec('ROLLBACK');
    } catch {}
  }

  /** Indexes as many as fit into one step, all or none of them, and takes them off the list. */
  function step(source: string, waiting: Waiting[]): void {
    sql.rawExec('BEGIN');
    try {
      do index(source, waiting.shift()!);
      while (waiting.length && !isTimeUp());
      sql.rawExec('COMMIT');
    } catch (error) {
      takeBack();
      throw error;
    }
  }

  /** Joins a few pages of the index's many parts. Left to itself it would do so now and then, many at once. */
  function tidy(pages = 64): void {
    sql.rawRun(`INSERT INTO ${name} (${name}, rank) VALUES ('merge', ?)`, [pages]);
  }

  /** What was taken out stays in a part of the index until that is joined with the others. */
  async function clear(): Promise<void> {
    const changes = (): number => sql.rawAll<{ made: number }>('SELECT total_changes() AS made')[0]!.made;
    // Below zero it begins to join all parts into one; what follows goes on with that, until there is nothing to do.
    for (let [step, before] = [0, -Infinity]; changes() - before > 1; step += 1) {
      // Else the log would be long at the end, and moving all of it at once would hold everybody up.
      if (step % 16 === 0) sql.rawAll('PRAGMA wal_checkpoint(PASSIVE)');
      await breathe();
      before = changes();
      tidy(step ? 64 : -64);
    }
  }

  async function pass(force: boolean): Promise<number> {
    let total = 0;
    for (const source of sources()) {
      if (!hasTable(source)) continue;
      orderByWrite(sql, source);
      // What is written from this second on may stand before what was read already: the next pass reads all of it again.
      const [{ now } = { now: '' }] = sql.rawAll<{ now: string }>(`SELECT datetime('now') AS now`);
      let place = force ? start : placeOf(source);
      for (let names = nextNames(source, place); names.length; names = nextNames(source, place)) {
        const waiting = await inOrder(source, names);
        while (waiting.length) {
          step(source, waiting);
          await breathe();
          tidy();
          await breathe();
        }
        place = names.at(-1)!;
        savePlace(source, place.at < now ? place : { at: now, id: '' });
        total += names.length;
      }
    }
    if (total >= many) log(`${total} records indexed`);
    return total;
  }

  return {
    forget,
    forgetAll,
    clear,
    sync: (force = false) => (running ??= pass(force).finally(() => (running = undefined))),
  };
}
