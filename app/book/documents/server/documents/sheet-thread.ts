import { readFile } from 'node:fs/promises';
import { _parseCsvBuffer } from '#core/server/csv.ts';
import { answerThread } from '#core/server/thread.ts';
import { openBook } from '#core/server/workbook/read-sheets.ts';
import type { SheetView } from '../../shared/document.ts';

export interface SheetJob {
  path: string;
  sheet: number;
}

/** As much as a pane can show and still answer to every key. */
const most = { rows: 500, columns: 60 };
const firstOf = (rows: string[][]): string[][] => rows.slice(0, most.rows).map((row) => row.slice(0, most.columns));

async function readText(path: string): Promise<SheetView> {
  const { headers, rows } = _parseCsvBuffer(await readFile(path), Infinity);
  return { ok: true, sheets: [], sheet: 0, rows: firstOf([headers, ...rows]), total: rows.length + 1 };
}

async function readBook({ path, sheet }: SheetJob): Promise<SheetView> {
  const { names, rowsOf, formulasOf } = await openBook(path);
  const all = rowsOf(sheet);
  const formulas = formulasOf(sheet).flatMap(([row, column]) => (row < most.rows ? `${row},${column}` : []));
  // Only these can be written to, which the page tells by the list of formulas.
  const isOpen = /\.xls[xm]$/i.test(path);
  return { ok: true, sheets: names, sheet, rows: firstOf(all), total: all.length, ...(isOpen && { formulas }) };
}

await answerThread((job: SheetJob) => (/\.(csv|tsv)$/i.test(job.path) ? readText(job.path) : readBook(job)));
