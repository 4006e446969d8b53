import Database from 'better-sqlite3';
import { openStore } from '#core/server/store/open.ts';
import type { Figure } from './figure.ts';

/** Counts every statement that this process runs from now on. */
function countStatements(): () => number {
  const db = new Database(':memory:');
  const statement = Object.getPrototypeOf(db.prepare('SELECT 1')) as Record<string, (...args: unknown[]) => unknown>;
  db.close();
  let count = 0;
  for (const name of ['run', 'get', 'all', 'iterate']) {
    const run = statement[name] as (...args: unknown[]) => unknown;
    statement[name] = function counted(...args) {
      count += 1;
      return run.apply(this, args);
    };
  }
  return () => count;
}

/** Reads a table again that nobody has written since. */
export function unchangedFigure(dataDir: string): Figure {
  const statements = countStatements();
  const store = openStore(dataDir);
  const read = (): number => {
    const before = statements();
    store.findLite('company', ['companyName', 'companyCity']);
    store.getAll('opportunity');
    store.count('contact');
    return statements() - before;
  };
  const [first, second] = [read(), read()];
  store.close();
  if (!first) throw new Error('no statement was counted at the first read');
  return {
    what: 'statements for tables that have not changed',
    ours: String(second),
    floor: `${first} at first`,
    value: second,
    unit: 'statements',
    target: { atMost: 0 },
  };
}
