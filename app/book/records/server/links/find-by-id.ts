import type { Store } from '#core/server/store.ts';
import { recordTablesSql } from '#core/server/store/record-tables.ts';
import { isTableName, type AnyRecord, type TableName } from '#core/shared/records.ts';
import type { AnyFound } from '../door.ts';

export function findByIds(store: Store, ids: readonly string[]): Map<string, AnyFound> {
  const found = new Map<string, AnyFound>();
  if (!ids.length) return found;
  const names = store.rawAll<{ name: string }>(recordTablesSql).map(({ name }) => name);
  const tables = names.filter((name) => isTableName(name) && name !== 'audit_log');
  const places = tables.map((table) => `SELECT '${table}' AS type, id FROM "${table}" WHERE id IN wanted`);
  const sql = `WITH wanted AS MATERIALIZED (SELECT value FROM json_each(?)) ${places.join(' UNION ALL ')}`;
  const rows = store.rawAll<{ type: TableName; id: string }>(sql, [JSON.stringify(ids)]);
  for (const [type, ofType] of Map.groupBy(rows, (row) => row.type)) {
    for (const record of store.findLeanIds(
      type,
      ofType.map(({ id }) => id),
    ) as AnyRecord[])
      found.set(record.id, { type, record });
  }
  return found;
}
