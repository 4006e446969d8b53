import { ask } from '#core/page/ask.ts';
import { isTableName, type Table } from '#core/shared/records.ts';
import { columnConfig } from '../../shared/column-routes.ts';
import { gridRows, type GridRow } from '../../shared/grid-rows.ts';
import { _edtDefByType, listLabel, readTypes } from '../types.ts';
import type { Sheet } from '../../shared/sheet-files.ts';

const builtIn = ['company', 'contact', 'opportunity', 'lead', 'product'];

/** An import may bring hundreds of columns, and an address has room for the names of some. */
const fieldsAtOnce = 100;

async function rowsOf(type: Table, fields: readonly string[]): Promise<GridRow[]> {
  let rows: GridRow[] = [];
  for (let from = 0; from < fields.length; from += fieldsAtOnce) {
    const some = fields.slice(from, from + fieldsAtOnce);
    const answer = await ask(gridRows, { type, fields: JSON.stringify(some) });
    if (!answer.ok) throw new Error(answer.error);
    if (from) {
      const more = new Map(answer.rows.map(([id, ...values]) => [id, values]));
      for (const row of rows) row.push(...(more.get(row[0]) ?? some.map(() => null)));
    } else rows = answer.rows;
  }
  return rows;
}

async function sheetOf(type: string): Promise<Sheet | undefined> {
  if (!isTableName(type)) return undefined;
  const config = await ask(columnConfig, { type });
  if (!config.ok) throw new Error(config.error);
  const rows = await rowsOf(type, config.availableFields);
  return rows.length ? { name: listLabel(type), headings: ['id', ...config.availableFields], rows } : undefined;
}

/** Every record of every type that has a list, with all of its fields; one type after another. */
export async function readDatabase(): Promise<Sheet[]> {
  await readTypes();
  const sheets: Sheet[] = [];
  for (const type of new Set([...builtIn, ...Object.keys(_edtDefByType)])) {
    const sheet = await sheetOf(type);
    if (sheet) sheets.push(sheet);
  }
  return sheets;
}
