import { ask } from '#core/page/ask.ts';
import { readAgain } from '#core/page/long-list.ts';
import { isTableName, type Table } from '#core/shared/records.ts';
import { request } from '#core/shared/route.ts';
import { forFile } from '../../shared/cell-value.ts';
import { columnConfig } from '../../shared/column-routes.ts';
import { gridRows, type GridRow, type GridRows } from '../../shared/grid-rows.ts';
import { _edtDefByType, listLabel, readTypes } from '../types.ts';
import type { Sheet } from '../../shared/sheet-files.ts';

const builtIn = ['company', 'contact', 'opportunity', 'lead', 'product'];
/** What was done and said; each names its record. */
const history = ['activity', 'note'];

/** An import may bring hundreds of columns, and an address has room for the names of some. */
const fieldsAtOnce = 100;

async function rowsOf(type: Table, fields: readonly string[]): Promise<GridRow[]> {
  let rows: GridRow[] = [];
  for (let from = 0; from < fields.length; from += fieldsAtOnce) {
    const some = fields.slice(from, from + fieldsAtOnce);
    const { path } = request(gridRows, { type, fields: JSON.stringify(some) });
    const read = (await readAgain<GridRow, GridRows, GridRow>(path, 'rows', (row) => row)).rows;
    if (from) {
      const more = new Map(read.map(([id, ...values]) => [id, values]));
      for (const row of rows) row.push(...(more.get(row[0]) ?? some.map(() => null)));
    } else rows = read;
  }
  return rows;
}

async function sheetOf(type: string): Promise<Sheet | undefined> {
  if (!isTableName(type)) return undefined;
  const config = await ask(columnConfig, { type });
  if (!config.ok) throw new Error(config.error);
  const rows = await rowsOf(type, config.availableFields);
  const headings = ['id', ...config.availableFields];
  const written = rows.map((row) => row.map((value, at) => forFile(headings[at]!, value)));
  return rows.length ? { name: listLabel(type), headings, rows: written } : undefined;
}

/** Every record of every type that has a list, with all of its fields, and the activities and notes; one type after another. */
export async function readDatabase(): Promise<Sheet[]> {
  await readTypes();
  const sheets: Sheet[] = [];
  for (const type of new Set([...builtIn, ...Object.keys(_edtDefByType), ...history])) {
    const sheet = await sheetOf(type);
    if (sheet) sheets.push(sheet);
  }
  return sheets;
}
