import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TableFile } from '#core/shared/table-file.ts';
import { _parseCsvBuffer } from './csv.ts';
import { answerThread } from './thread.ts';

export interface TableJob {
  bytes: Uint8Array;
  name: string;
  most: number;
}

async function readTable({ bytes, name, most }: TableJob): Promise<Uint8Array<ArrayBuffer>> {
  const all = /\.(csv|tsv|tab|txt)$/i.test(name) ? rowsOfText(bytes) : await rowsOfWorkbook(bytes, name);
  const above = headingAt(all) + 1;
  const rows = above ? withoutFooter(all.slice(above)) : [];
  const table: TableFile = { headers: all[above - 1] ?? [], rows: rows.slice(0, most), above, total: rows.filter(holdsText).length };
  return new TextEncoder().encode(JSON.stringify(table));
}

const linesLookedAt = 12;

const isFilled = (cell: string | undefined): boolean => Boolean(cell?.trim());
const holdsText = (row: string[]): boolean => row.some(isFilled);

/** A title, or the names of groups of columns: one cell, or some with gaps between them. */
function isAboveHeading(row: string[]): boolean {
  const { length } = row.filter(isFilled);
  return length === 1 || row.findLastIndex(isFilled) >= length;
}

/** The first row that holds anything; or, where that is a title or the like, the row of words below that has twice as many, and more such rows under it. */
function headingAt(rows: string[][]): number {
  const first = rows.findIndex(holdsText);
  const lines = rows.slice(0, linesLookedAt).map((row) => row.filter(isFilled));
  return lines.reduce((heading, cells, at) => {
    if (at <= first || cells.length < 3 || cells.length < 2 * lines[heading]!.length || !isAboveHeading(rows[heading]!)) return heading;
    const below = lines.slice(at + 1).filter(({ length }) => length);
    const isAlike = below.filter(({ length }) => length > cells.length / 2).length > below.length / 2;
    return isAlike && !cells.some((cell) => /[\d@]/.test(cell)) ? at : heading;
  }, first);
}

const ofFooter = /\bcopyright\b|\bconfidential\b|\ball rights reserved\b|^\s*(?:generated|exported|report run) (?:by|on|at)\b/i;

/** Reports end with whose they are: below an empty line, one cell to a row. */
function withoutFooter(rows: string[][]): string[][] {
  const last = rows.findLastIndex(holdsText);
  const start = rows.findLastIndex((row) => row.filter(isFilled).length > 1) + 1;
  const gap = rows.findIndex((row, at) => at >= start && !holdsText(row));
  const isFooter = start > 0 && gap >= 0 && gap < last && rows.slice(gap).some(([cell = '']) => ofFooter.test(cell));
  return isFooter ? rows.slice(0, gap) : rows;
}

function rowsOfText(bytes: Uint8Array): string[][] {
  const { headers, rows } = _parseCsvBuffer(bytes, Infinity);
  return [headers, ...rows];
}

/** A company that is written once beside all of its people is that of each. */
function fillDown(rows: string[][], column: number, first: number, last: number): void {
  const text = rows[first]?.[column] ?? '';
  for (const row of rows.slice(first + 1, last + 1).filter(holdsText)) {
    while (row.length < column) row.push('');
    row[column] = text;
  }
}

async function rowsOfWorkbook(bytes: Uint8Array, name: string): Promise<string[][]> {
  const folder = await mkdtemp(join(tmpdir(), 'zovira-table-'));
  try {
    const path = join(folder, 'book');
    await writeFile(path, bytes, { mode: 0o600 });
    const { openBook } = await import('./workbook/read-sheets.ts');
    const { rowsOf, mergedDown } = await openBook(path);
    const rows = rowsOf(0);
    for (const { column, first, last } of mergedDown(0)) fillDown(rows, column, first, last);
    return rows;
  } catch {
    throw new Error(`“${name}” is no table that can be read here. Save it as .xlsx or .csv and choose it again.`);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

await answerThread(readTable, (table) => [table.buffer]);
