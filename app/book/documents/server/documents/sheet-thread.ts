import { readFile } from 'node:fs/promises';
import { _parseCsvBuffer } from '#core/server/csv.ts';
import { answerThread } from '#core/server/thread.ts';
import { openBook } from '#core/server/workbook/read-sheets.ts';
import { readRows, textsOf } from '#core/server/workbook/sheet.ts';
import { openZip } from '#core/server/zip-reader.ts';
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
  const zip = await openZip(path);
  try {
    const { sheets, looks, read } = await openBook(zip);
    const all = [...readRows(await read(sheets[sheet]?.part ?? ''))];
    const formulas = all
      .slice(0, most.rows)
      .flatMap(({ cells }, at) => cells.filter((cell) => cell.hasFormula).map(({ column }) => `${at},${column - 1}`));
    return {
      ok: true,
      sheets: sheets.map(({ name }) => name),
      sheet,
      rows: firstOf(all.slice(0, most.rows).map((row) => textsOf(row, looks))),
      total: all.length,
      formulas,
    };
  } finally {
    await zip.close();
  }
}

await answerThread((job: SheetJob) => (/\.(csv|tsv)$/i.test(job.path) ? readText(job.path) : readBook(job)));
