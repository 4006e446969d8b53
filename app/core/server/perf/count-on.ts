import type { Store } from '../store.ts';

const indexed = new WeakMap<object, Set<string>>();

/** How many rows of a table hold `id` in a field of their JSON, answered from an index; 0 when it can't be told. */
export function countOn(db: Pick<Store, 'rawAll' | 'rawExec'>, table: string, field: string, id: string): number {
  if (!id || !/^[a-z][a-z0-9_]*$/.test(table) || !/^[A-Za-z_][A-Za-z0-9_]*$/.test(field)) return 0;
  const value = `json_extract(data,'$.${field}')`;
  try {
    if (!hasIndex(db, table, field, value)) return 0;
    const [row] = db.rawAll<{ count: number }>(`SELECT count(*) AS count FROM ${table} WHERE ${value} IN (?, ?)`, [id, asNumber(id)]);
    return row?.count ?? 0;
  } catch {
    return 0;
  }
}

/** Makes the index on first use; false while the table isn't there. */
function hasIndex(db: Pick<Store, 'rawAll' | 'rawExec'>, table: string, field: string, value: string): boolean {
  const known = indexed.get(db) ?? new Set();
  indexed.set(db, known);
  if (known.has(`${table}.${field}`)) return true;
  if (!db.rawAll(`SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?`, [table]).length) return false;
  db.rawExec(`CREATE INDEX IF NOT EXISTS ix_${table}_${field} ON ${table} (${value})`);
  known.add(`${table}.${field}`);
  return true;
}

/** Some imports store ids as numbers, which equal no text. */
function asNumber(id: string): string | number {
  return /^-?\d+(\.\d+)?$/.test(id) ? Number(id) : id;
}
