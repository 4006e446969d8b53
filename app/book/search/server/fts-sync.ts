import { isTimeUp, pause } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import type { TableName } from '#core/shared/records.ts';
import type { SearchText } from './search-text.ts';

export type SideTables = Pick<Store, 'rawAll' | 'rawRun' | 'rawExec'>;
/** Which records an index holds, and with which of their texts. */
export interface Indexed {
  /** The index's table, and what the names of its side tables begin with. */
  name: string;
  side: string;
  sources(): readonly TableName[];
  fieldsOf(source: string): readonly string[];
  docFor(table: string, record: Record<string, unknown>): SearchText;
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
}

/** Records are taken in the order they were written, so one pair tells how far a source has come. */
interface Place {
  at: string;
  id: string;
}
const start: Place = { at: '', id: '' };

const chunk = 100;

export function _makeFtsSync({ sql, name, side, sources, fieldsOf, docFor, hasTable, log, breathe = pause }: Parts): FtsSync {
  let running: Promise<number> | undefined;
  sql.rawExec(`CREATE TABLE IF NOT EXISTS ${side}_rows (row INTEGER PRIMARY KEY, source TEXT, id TEXT, UNIQUE (source, id));
    CREATE TABLE IF NOT EXISTS ${side}_place (source TEXT PRIMARY KEY, at TEXT, id TEXT) WITHOUT ROWID`);

  /** The order in which a source's records were written, without their data. */
  function orderByWrite(source: string): void {
    const [known] = sql.rawAll("SELECT 1 FROM sqlite_master WHERE type = 'index' AND name = ?", [`_fts_${source}`]);
    if (!known) sql.rawExec(`CREATE INDEX "_fts_${source}" ON "${source}" (updated_at, id)`);
  }

  /** A clock that was ahead left times that no new write comes up to: they become now, and all is read again. */
  function placeOf(source: string): Place {
    const [place = start] = sql.rawAll<Place>(`SELECT at, id FROM ${side}_place WHERE source = ?`, [source]);
    const [isAhead] = sql.rawAll(`SELECT 1 WHERE ? > datetime('now')`, [place.at]);
    if (!isAhead) return place;
    sql.rawRun(`UPDATE "${source}" SET updated_at = datetime('now') WHERE updated_at > datetime('now')`);
    return start;
  }

  /** A second that isn't over may still see writes: all of it is read again by the next pass. */
  function savePlace(source: string, place: Place): void {
    sql.rawRun(
      `INSERT INTO ${side}_place (source, at, id) VALUES (?, ?, iif(? < datetime('now'), ?, ''))
       ON CONFLICT (source) DO UPDATE SET at = excluded.at, id = excluded.id`,
      [source, place.at, place.at, place.id],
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

  function index(source: string, id: string): void {
    const fields = fieldsOf(source).map((field) => `json_extract(data, '$.${field}') AS "${field}"`);
    const [record] = sql.rawAll(`SELECT ${fields.join(', ')} FROM "${source}" WHERE id = ? AND json_valid(data)`, [id]);
    if (!record) return;
    const { title, body } = docFor(source, record);
    const [old] = sql.rawAll<{ row: number } & SearchText>(
      `SELECT row, title, body FROM ${side}_rows JOIN ${name} ON ${name}.rowid = row WHERE source = ? AND id = ?`,
      [source, id],
    );
    if (old?.title === title && old.body === body) return;
    if (old) forget(source, id);
    const [added] = sql.rawAll<{ row: number }>(`INSERT INTO ${side}_rows (source, id) VALUES (?, ?) RETURNING row`, [source, id]);
    sql.rawRun(`INSERT INTO ${name} (rowid, title, body, rid, rtype) VALUES (?, ?, ?, ?, ?)`, [added?.row, title, body, id, source]);
  }

  /** A full disk ends the transaction by itself. */
  function takeBack(): void {
    try {
      sql.rawExec('ROLLBACK');
    } catch {}
  }

  /** Indexes as many of the names as fit into one step, all or none of them; gives their number. */
  function step(source: string, names: Place[]): number {
    let done = 0;
    sql.rawExec('BEGIN');
    try {
      do index(source, (names[done++] as Place).id);
      while (done < names.length && !isTimeUp());
      savePlace(source, names[done - 1] as Place);
      sql.rawExec('COMMIT');
    } catch (error) {
      takeBack();
      throw error;
    }
    return done;
  }

  /** Joins a few pages of the index's many parts. Left to itself it would do so now and then, many at once. */
  function tidy(): void {
    sql.rawRun(`INSERT INTO ${name} (${name}, rank) VALUES ('merge', 64)`);
  }

  async function pass(force: boolean): Promise<number> {
    let total = 0;
    for (const source of sources()) {
      if (!hasTable(source)) continue;
      orderByWrite(source);
      let place = force ? start : placeOf(source);
      for (let names = nextNames(source, place); names.length; names = nextNames(source, place)) {
        const done = step(source, names);
        place = names[done - 1] as Place;
        total += done;
        await breathe();
        tidy();
        await breathe();
      }
    }
    if (total >= chunk) log(`${total} records indexed`);
    return total;
  }

  return {
    forget,
    forgetAll,
    sync: (force = false) => (running ??= pass(force).finally(() => (running = undefined))),
  };
}
