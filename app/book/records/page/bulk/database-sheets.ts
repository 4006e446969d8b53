import { ask } from '#core/page/ask.ts';
import { isTableName } from '#core/shared/records.ts';
import { columnConfig } from '../../shared/column-routes.ts';
import { gridRows } from '../../shared/grid-rows.ts';
import { _edtDefByType, listLabel, readTypes } from '../types.ts';
import type { Sheet } from '../../shared/sheet-files.ts';

const builtIn = ['company', 'contact', 'opportunity', 'lead', 'product'];

async function sheetOf(type: string): Promise<Sheet | undefined> {
  if (!isTableName(type)) return undefined;
  const config = await ask(columnConfig, { type });
  if (!config.ok) throw new Error(config.error);
  const answer = await ask(gridRows, { type, fields: JSON.stringify(config.availableFields) });
  if (!answer.ok) throw new Error(answer.error);
  return answer.rows.length ? { name: listLabel(type), headings: ['id', ...config.availableFields], rows: answer.rows } : undefined;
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
