import { decodePage } from '#core/server/outbound/body-up-to.ts';
import { readFile } from 'node:fs/promises';
import { DomUtils, parseDocument } from 'htmlparser2';
import { _parseCsvBuffer } from '#core/server/csv.ts';
import { extensionOf } from '../../shared/file-kind.ts';

export interface FileTable {
  header: string[];
  rows: string[][];
  /** Of a workbook: the sheet that was read, and all that it has. */
  sheet?: string;
  sheets?: string[];
}

/** Nothing when every cell is blank. */
function tableOf(grid: string[][]): FileTable[] {
  const [header, ...rows] = grid.filter((row) => row.some((cell) => cell?.trim()));
  return header ? [{ header: header.map((cell) => cell.trim()), rows }] : [];
}

export function _ftDelimited(bytes: Uint8Array): FileTable[] {
  const { headers, rows } = _parseCsvBuffer(bytes, Infinity);
  return tableOf([headers, ...rows]);
}

/** The words of a cell, in one line. */
const _ftDecode = (cell: Parameters<typeof DomUtils.textContent>[0]): string => DomUtils.textContent(cell).replace(/\s+/g, ' ').trim();

/** A page's tables of data; those that only lay it out are left aside. */
export function _ftHtmlTables(html: string): FileTable[] {
  const { findAll } = DomUtils;
  const tables = findAll(
    ({ name, attribs }) => name === 'table' && attribs['role']?.toLowerCase() !== 'presentation',
    parseDocument(html).children,
  );
  return tables.flatMap((table) => {
    const own = findAll(({ name, parent }) => name === 'tr' && (parent === table || parent?.parent === table), table.children);
    const cells = own.map((row) => findAll(({ name, parent }) => parent === row && /^t[dh]$/.test(name), row.children));
    const [header, ...rows] = cells.filter((row) => row.length).map((row) => row.map(_ftDecode));
    // Some exports print the header again.
    return header ? [{ header, rows: rows.slice(JSON.stringify(rows[0]) === JSON.stringify(header) ? 1 : 0) }] : [];
  });
}

function jsonTable(text: string): FileTable {
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch (error) {
    throw new Error(`that .json file could not be parsed: ${(error as Error).message}`);
  }
  const list = [parsed, Object(parsed).rows, Object(parsed).records].find(Array.isArray);
  if (!list?.length) throw new Error('that .json file is not a list of rows');
  const objects: Record<string, unknown>[] = list.filter((item) => item && typeof item === 'object');
  const header = [...new Set(objects.flatMap(Object.keys))];
  if (!header.length) throw new Error('that .json file is a list, but not of objects with fields');
  const cell = (value: unknown): string => (value && typeof value === 'object' ? JSON.stringify(value) : String(value ?? ''));
  return { header, rows: objects.map((item) => header.map((field) => cell(item[field]))) };
}

async function workbookTable(path: string, sheetWanted: string): Promise<FileTable> {
  const { openBook } = await import('#core/server/workbook/read-sheets.ts');
  const { names, rowsOf } = await openBook(path);
  const at = Math.max(
    0,
    names.findIndex((name) => name.toLowerCase() === sheetWanted.toLowerCase()),
  );
  const sheet = names[at];
  if (sheet === undefined) throw new Error('that workbook has no sheets');
  const [table] = tableOf(rowsOf(at));
  if (!table) throw new Error(`sheet "${sheet}" is empty`);
  return { ...table, sheet, sheets: names };
}

/** The tables of a file, by its extension; throws a sentence for one that has none. For a thread with `workbookLimits`. */
export async function _ftTablesFromFile(path: string, sheetWanted = ''): Promise<FileTable[]> {
  const extension = extensionOf(path.split(/[\\/]/).at(-1) ?? '');
  if (/^html?$/.test(extension)) return _ftHtmlTables(decodePage(await readFile(path), ''));
  if (/^(csv|tsv|tab)$/.test(extension)) return _ftDelimited(await readFile(path));
  if (extension === 'json') return [jsonTable(await readFile(path, 'utf8'))];
  if (/^(xls[xm]?|ods|numbers)$/.test(extension)) return [await workbookTable(path, sheetWanted)];
  throw new Error(extension ? `there is no table reader for .${extension} files` : 'that file has no extension to read by');
}
