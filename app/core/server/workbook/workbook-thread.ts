import { readFile } from 'node:fs/promises';
import { _parseCsvBuffer } from '../csv.ts';
import { answerThread } from '../thread.ts';
import { openBook } from './read-sheets.ts';
import type { Sheet } from './workbook.ts';

async function readText(path: string): Promise<Sheet[]> {
  const { headers, rows } = _parseCsvBuffer(await readFile(path), Infinity);
  return [{ name: 'Sheet1', rows: [headers, ...rows] }];
}

async function readSheets(path: string): Promise<Sheet[]> {
  const { names, rowsWithLinks } = await openBook(path);
  return names.map((name, sheet) => ({ name, rows: rowsWithLinks(sheet) }));
}

await answerThread((path: string) => (/\.csv$/i.test(path) ? readText(path) : readSheets(path)));
