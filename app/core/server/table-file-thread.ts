import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import type { TableFile } from '#core/shared/table-file.ts';
import { _parseCsvBuffer } from './csv.ts';
import { dropMargin, headingAt, holdsText, isFilled, withoutEnd } from './table-rows.ts';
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
  const rows = heading < 0 ? [] : withoutEnd(all.slice(above));
  const headers = (isNamed && all[heading]) || [];
  const table: TableFile = { headers, rows: rows.slice(0, most), above, total: rows.filter(holdsText).length, ...place };
  return new TextEncoder().encode(JSON.stringify(table));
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

const isSentence = (cell = ''): boolean => /(?:\S+\s+){6}|(?:\S+\s+){4}\S+[.?!]\s*$/.test(cell);

/** A cover, a chart or how to fill in the list is none: rows have several cells, or are a column without gaps and sentences. */
function isTable(rows: string[][]): boolean {
  const lines = rows.slice(rows.findIndex(holdsText));
  const filled = lines.filter(holdsText);
  const isWide = filled.filter((row) => row.filter(isFilled).length > 1).length > filled.length / 2;
  const isColumn =
    filled.length > 2 && filled.length === lines.length && filled.filter((row) => row.some(isSentence)).length < filled.length / 4;
  return filled.length > 1 && (isWide || isColumn);
}

/** The rows of the first sheet that people see and that holds a table. */
function tableIn(book: Book): Pick<TableFile, 'rows' | 'sheet' | 'otherSheets'> {
  const seen = [...book.names.keys()].filter((sheet) => !book.isHidden(sheet));
  const all = new Map<number, string[][]>();
  const rowsAt = (sheet: number): string[][] => all.get(sheet) ?? all.set(sheet, book.rowsWithLinks(sheet)).get(sheet)!;
  const found = seen.find((sheet) => isTable(rowsAt(sheet))) ?? seen.find((sheet) => rowsAt(sheet).some(holdsText)) ?? 0;
  const rows = rowsAt(found);
  for (const { column, first, last } of book.mergedDown(found)) fillDown(rows, column, first, last);
  const holdsMore = (sheet: number): boolean => {
    try {
      return isTable(rowsAt(sheet));
    } catch {
      // One that is too large or can't be read keeps nobody from the first.
      return true;
    }
  };
  const others = seen.filter((sheet) => sheet !== found && holdsMore(sheet));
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
