import Database from 'better-sqlite3';
import { setTimeout as wait } from 'node:timers/promises';
import type { App } from './app.ts';
import { service, type Service } from './feature.ts';
import { within, type Jobs } from './jobs.ts';
import { pause } from './pause.ts';
import { reasonOf } from './trouble.ts';

/** For whoever takes away all that this install keeps. Nothing here is given a path: it is always the running app's own data. */
export interface Standstill {
  /** No timer starts any more and no record can be written; waits a while for the work that is under way. */
  begin(): Promise<void>;
  /** Goes on as before, where the data stays after all. */
  end(): void;
  /**
   * Empties every table, and leaves no byte of its rows in the file; gives their number. Where one can't be emptied, the
   * others are, and then it fails.
   */
  emptyTables(): Promise<number>;
}
export const standstill: Service<Standstill> = service('the standstill');

const patienceMs = 5000;
const quoted = (name: string): string => `"${name.replaceAll('"', '""')}"`;

interface Made {
  name: string;
  type: string;
  sql: string;
}

export function makeStandstill(app: App, jobs: Pick<Jobs, 'hold' | 'goOn'>): Standstill {
  function emptyTable(db: Database.Database, { name, type, sql }: Made): number {
    const rows =
      db
        .prepare<[], number>(`SELECT count(*) FROM ${quoted(name)}`)
        .pluck()
        .get() ?? 0;
    // An index of texts is emptied row by row otherwise, reading each one again.
    db.exec(type === 'virtual' ? `BEGIN; DROP TABLE ${quoted(name)}; ${sql}; COMMIT` : `DELETE FROM ${quoted(name)}`);
    return rows;
  }

  /** What readers still hold keeps the log from being cut off. */
  async function clearLog(db: Database.Database): Promise<void> {
    // Whoever reads may be this very thread, which must not wait for itself.
    db.pragma('busy_timeout = 50');
    for (let tries = 0; tries < 20; tries += 1) {
      const [said] = db.pragma('wal_checkpoint(TRUNCATE)') as { busy: number }[];
      if (!said?.busy) return;
      await wait(250);
    }
    throw new Error('the log of the database is still being read');
  }

  return {
    async begin() {
      await within(patienceMs, jobs.hold());
      app.store.sideExec('PRAGMA query_only = ON');
    },
    end() {
      app.store.sideExec('PRAGMA query_only = OFF');
      jobs.goOn();
    },
    async emptyTables() {
      const db = new Database(app.store.path, { fileMustExist: true, timeout: patienceMs });
      // Every table goes, in whatever order.
      db.pragma('foreign_keys = OFF');
      const failed: string[] = [];
      let rows = 0;
      try {
        const tables = db.prepare<[], Made>(
          `SELECT name, list.type, sql FROM pragma_table_list AS list JOIN sqlite_schema USING (name)
          WHERE schema = 'main' AND list.type IN ('table', 'virtual') AND name NOT GLOB 'sqlite_*'`,
        );
        const triggers = db.prepare<[], Made>(`SELECT name, type, sql FROM sqlite_schema WHERE type = 'trigger'`).all();
        // They write into other tables, and make a row out of every one that goes.
        for (const { name } of triggers) db.exec(`DROP TRIGGER ${quoted(name)}`);
        for (const table of tables.all()) {
          await pause();
          try {
            rows += emptyTable(db, table);
          } catch (error) {
            if (db.inTransaction) db.exec('ROLLBACK');
            app.log(`[erase] could not empty ${table.name}: ${reasonOf(error)}`);
            failed.push(table.name);
          }
        }
        for (const { sql } of triggers) db.exec(sql);
        db.exec('VACUUM');
        await clearLog(db);
      } finally {
        db.close();
      }
      if (failed.length) throw new Error(`These tables could not be emptied: ${failed.join(', ')}`);
      return rows;
    },
  };
}
