import type { Store } from '#core/server/store.ts';
import { recordTablesSql } from '#core/server/store/record-tables.ts';
import { isTableName, type AnyRecord, type TableName } from '#core/shared/records.ts';

export interface Found {
  type: TableName;
  record: AnyRecord;
}

/** Finds records of whatever type by their ids, as links name them. */
export function findByIds(store: Store, ids: readonly string[]): Map<string, Found> {
  const found = new Map<string, Found>();
  if (!ids.length) return found;
  const tables = store.rawAll<{ name: string }>(recordTablesSql).flatMap(({ name }) => (isTableName(name) && name !== 'audit_log' ? name : []));
  const places = tables.map((table) => `SELECT '${table}' AS type, id FROM "${table}" WHERE id IN wanted`);
  const rows = store.rawAll<{ type: TableName; id: string }>(`WITH wanted AS MATERIALIZED (SELECT value FROM json_each(?)) ${places.join(' UNION ALL ')}`, [JSON.stringify(ids)]);
  for (const [type, ofType] of Map.groupBy(rows, (row) => row.type)) {
    for (const record of store.findLeanIds(type, ofType.map(({ id }) => id)) as AnyRecord[]) found.set(record.id, { type, record });
  }
  return found;
}
