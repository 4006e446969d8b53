import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { isSum, type TableFile } from '#core/shared/table-file.ts';
import { _parseCsvBuffer } from './csv.ts';
import { answerThread } from './thread.ts';
import type { Book } from './workbook/read-sheets.ts';

export interface TableJob {
  bytes: Uint8Array;
  name: string;
  most: number;
}

async function readTable({ bytes, name, most }: TableJob): Promise<Uint8Array<ArrayBuffer>> {
  const isPacked = ['504b0304', 'd0cf11e0'].includes(Buffer.from(bytes.subarray(0, 4)).toString('hex'));
  const isText = /\.(csv|tsv|tab|txt)$/i.test(name) && !isPacked;
  const { rows: all, ...place } = isText ? { rows: rowsOfText(bytes) } : await rowsOfWorkbook(bytes, name);
  const heading = headingAt(all);
  dropMargin(all, heading);
  // Some lists begin with their first row.
  const isNamed = !all[heading]?.some((cell) => isFullAddress(cell.trim()));
  const above = isNamed ? heading + 1 : heading;
  const rows = heading < 0 ? [] : withoutSums(withoutFooter(all.slice(above)));
  const headers = (isNamed && all[heading]) || [];
  const table: TableFile = { headers, rows: rows.slice(0, most), above, total: rows.filter(holdsText).length, ...place };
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

/** A table may begin some columns to the right. */
function dropMargin(rows: string[][], heading: number): void {
  const table = rows.slice(Math.max(0, heading));
  const margin = table.reduce((least, row) => (least && holdsText(row) ? Math.min(least, row.findIndex(isFilled)) : least), Infinity);
  if (margin && margin < Infinity) for (const row of table) row.splice(0, margin);
}

/** What adds others up stands below them all, or below each group. */
function withoutSums(rows: string[][]): string[][] {
  const last = rows.findLastIndex(holdsText);
  if (last > 0 && isSum(rows[last])) return withoutSums(rows.slice(0, last));
  const groups: string[] = [];
  return rows.map((row) => {
    if (!isSum(row) && isSum(row, groups)) return [];
    for (const [column, cell] of row.entries()) if (isFilled(cell)) groups[column] = cell;
    return row;
  });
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

/** A cover, a chart or how to fill in the list is none: rows have several cells, or are a column of short ones without gaps. */
function isTable(rows: string[][]): boolean {
  const sizes = rows.slice(rows.findIndex(holdsText)).map((row) => row.filter(isFilled).length);
  const filled = sizes.filter(Boolean);
  const isWide = filled.filter((size) => size > 1).length > filled.length / 2;
  const isColumn =
    filled.length > 2 && filled.length === sizes.length && !rows.some((row) => row.some((cell) => /(?:\S+\s+){6}|[.?!]\s*$/.test(cell)));
  return filled.length > 1 && (isWide || isColumn);
}

/** Where all links of a column are called alike, such as "Profile", only their addresses tell anything. */
function showLinks(rows: string[][], links: ReturnType<Book['linksOf']>): void {
  for (const [column, own = []] of Map.groupBy(links, (link) => link.column)) {
    const [shown, led] = [new Set(own.map(({ row }) => rows[row]?.[column])), new Set(own.map(({ address }) => address))];
    if (shown.size === 1 && led.size > 1) for (const { row, address } of own) rows[row]![column] = address;
  }
}

/** The rows of the first sheet that people see and that holds a table. */
function tableIn(book: Book): Pick<TableFile, 'rows' | 'sheet' | 'otherSheets'> {
  const seen = [...book.names.keys()].filter((sheet) => !book.isHidden(sheet));
  const all = new Map<number, string[][]>();
  const rowsAt = (sheet: number): string[][] => all.get(sheet) ?? all.set(sheet, book.rowsOf(sheet)).get(sheet)!;
  const found = seen.find((sheet) => isTable(rowsAt(sheet))) ?? seen.find((sheet) => rowsAt(sheet).some(holdsText)) ?? 0;
  const rows = rowsAt(found);
  for (const { column, first, last } of book.mergedDown(found)) fillDown(rows, column, first, last);
  showLinks(rows, book.linksOf(found));
  const others = seen.filter((sheet) => sheet !== found && isTable(rowsAt(sheet)));
  return { rows, ...(others.length && { sheet: book.names[found]!, otherSheets: others.map((sheet) => book.names[sheet]!) }) };
}

async function rowsOfWorkbook(bytes: Uint8Array, name: string): Promise<ReturnType<typeof tableIn>> {
  const folder = await mkdtemp(join(tmpdir(), 'zovira-table-'));
  try {
    const path = join(folder, 'book');
    await writeFile(path, bytes, { mode: 0o600 });
    const { openBook } = await import('./workbook/read-sheets.ts');
    return tableIn(await openBook(path));
  } catch (error) {
    if (/password/.test(String(error))) throw new Error(`“${name}” is protected by a password. Save it without one and choose it again.`);
    throw new Error(`“${name}” is no table that can be read here. Save it as .xlsx or .csv and choose it again.`);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

await answerThread(readTable, (table) => [table.buffer]);
