import { pause } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import type { Table } from '#core/shared/records.ts';

const pageRows = 500;

export type Row<Field extends string> = { at: number; id: string } & { [Key in Field]?: string | number | null };

/** The named fields of every record after a row number, in pages that leave the server free for others in between. */
export async function* readRows<Field extends string>(
  store: Store,
  table: Table,
  fields: readonly Field[],
  after = 0,
): AsyncGenerator<Row<Field>[]> {
  store.ensureTable(table);
  const columns = fields.map((field) => `, data ->> '$.${field}' AS "${field}"`).join('');
  const sql = `SELECT rowid AS at, id${columns} FROM "${table}" WHERE rowid > ? ORDER BY rowid LIMIT ${pageRows}`;
  for (let last = after; ; await pause()) {
    const rows = store.rawAll<Row<Field>>(sql, [last]);
    if (!rows.length) return;
    yield rows;
    last = rows.at(-1)!.at;
  }
}
