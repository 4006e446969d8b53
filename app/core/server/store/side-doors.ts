import type { Statement } from 'better-sqlite3';
import type { Store } from '../store.ts';
import type { Database } from './database.ts';

const mostKept = 200;
/** These may change any table: a rollback takes writes back, a vacuum numbers rows anew. */
const reachesAll = /\b(rollback|vacuum)\b/i;

/** Direct statements. `changed` hears of each table that one may have written behind the store's back, `wrote` of each write. */
export function makeSideDoors(
  db: Database,
  tables: () => Iterable<string>,
  changed: (table: string) => void,
  wrote: () => void = () => {},
): Pick<Store, 'rawAll' | 'rawRun' | 'rawExec' | 'sideExec' | 'sidePrepare' | 'sideTransaction'> {
  const kept = new Map<string, { run: Statement<unknown[]>; wrote(): void }>();

  function prepare(sql: string): { run: Statement<unknown[]>; wrote(): void } {
    const known = kept.get(sql);
    if (known) return known;
    const run = db.prepare<unknown[]>(sql);
    const prepared = { run, wrote: run.readonly && !reachesAll.test(sql) ? () => {} : tellOf(sql) };
    if (kept.size >= mostKept) kept.delete(kept.keys().next().value!);
    kept.set(sql, prepared);
    return prepared;
  }
  function tellOf(sql: string): () => void {
    const words = new Set(sql.match(/\w+/g));
    const all = reachesAll.test(sql);
    return () => {
      wrote();
      for (const table of tables()) if (all || words.has(table)) changed(table);
    };
  }
  return {
    rawAll<Row>(sql: string, params: readonly unknown[] = []) {
      const { run, wrote } = prepare(sql);
      const rows = run.all(...params) as Row[];
      wrote();
      return rows;
    },
    rawRun(sql, params = []) {
      const { run, wrote } = prepare(sql);
      const { changes } = run.run(...params);
      wrote();
      return changes;
    },
    rawExec(sql) {
      db.exec(sql);
      tellOf(sql)();
    },
    sideExec(sql) {
      db.exec(sql);
      wrote();
    },
    sidePrepare<Row>(sql: string) {
      const statement = db.prepare<unknown[], Row>(sql);
      return {
        all: (...params) => statement.all(...params),
        run(...params) {
          const { changes } = statement.run(...params);
          wrote();
          return changes;
        },
      };
    },
    sideTransaction: (work) => db.transaction(work)(),
  };
}
