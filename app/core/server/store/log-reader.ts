import type { AuditRow } from '#core/shared/audit.ts';
import { pause } from '../pause.ts';
import type { Store } from '../store.ts';
import type { Database } from './database.ts';
import type { Stamps } from './stamps.ts';

/** The stamp that moves with the writes of a table which leave no row in the log. */
export const unlogged = (type: string): string => `${type}!`;
export const isOfLog = (type: string): boolean => type.endsWith('!');

const rowsAtOnce = 400;
/** To read more of the log takes longer than to read the records anew. */
const mostRows = 20_000;

/** Tells from the log what was written since a moment, also before the last start. */
export function makeLogReader(db: Database, stamps: Stamps): Pick<Store, 'markOf' | 'writesSince'> {
  const last = (): number => db.prepare<[], number | null>('SELECT max(rowid) FROM audit_log').pluck().get() ?? 0;
  const unloggedOf = (types: readonly string[]): string => stamps.of(types.map(unlogged));
  return {
    markOf: (types) => `${last()} ${unloggedOf(types)}`,
    async writesSince(mark, types) {
      const from = Number.parseInt(mark);
      const until = last();
      if (!(from <= until) || until - from > mostRows || mark !== `${from} ${unloggedOf(types)}`) return null;
      const read = db.prepare<[number, number, string], string>(
        `SELECT data FROM audit_log WHERE rowid > ? AND rowid <= ? AND json_valid(data)
         AND data ->> '$.entityType' IN (SELECT value FROM json_each(?)) ORDER BY rowid`,
      );
      const rows: AuditRow[] = [];
      for (let at = from; at < until; at += rowsAtOnce) {
        for (const data of read.pluck().all(at, Math.min(until, at + rowsAtOnce), JSON.stringify(types)))
          rows.push(JSON.parse(data) as AuditRow);
        await pause();
      }
      return rows;
    },
  };
}
