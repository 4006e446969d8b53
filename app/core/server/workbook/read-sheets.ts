import { readFile, stat } from 'node:fs/promises';
import { read, set_cptable, SSF, type CellObject, type WorkBook } from '@e965/xlsx';
import * as codePages from '@e965/xlsx/dist/cpexcel';
import { _parseCsvBuffer, holdsRows } from '../csv.ts';
import { openZip } from '../zip-reader.ts';
import { dateText, fifteenDigits, isPercent } from './dates.ts';

// Older workbooks hold their texts in the code page of their country.
set_cptable(codePages);

export interface Book {
  names: string[];
  /** Each cell as text, at the place that it has in the sheet. */
  rowsOf(sheet: number): string[][];
  /** The cells that are merged with those below them: the column, and the first and last row, from 0. */
  mergedDown(sheet: number): { column: number; first: number; last: number }[];
  /** The row and column, from 0, of each cell that a formula fills. */
  formulasOf(sheet: number): [row: number, column: number][];
  /** The same, but where all links of a column are called alike, such as "Profile", with the addresses that they lead to. */
  rowsWithLinks(sheet: number): string[][];
  isHidden(sheet: number): boolean;
}

const largestFile = 200 * 1024 ** 2;
const largestUnpacked = 1024 ** 3;
/** A small file could ask for far more with one distant cell a row. */
const mostCells = 25_000_000;
const [lastRow, lastColumn] = [1_048_576, 16_384];

/** A zip, the compound file of older workbooks and their bare form, or the markup that many programs export as .xls. */
// eslint-disable-next-line no-control-regex -- the first bytes of a binary file
const workbookStart = /^(?:PK|\xd0\xcf\x11\xe0|\x09[\x00\x02\x04\x08]|(?:\xef\xbb\xbf)?\s*<)/;
/** Stands in a zip's directory for a size that is kept elsewhere. */
const sizeElsewhere = 0xffff_ffff;

/** The library unpacks whatever a zip holds, so that is measured first. */
async function checkSize(path: string): Promise<void> {
  const zip = await openZip(path);
  try {
    const entries = zip.entries.filter((entry) => ![entry.bytes, entry.compSize, entry.offset].includes(sizeElsewhere));
    const unpacked = entries.reduce((sum, { bytes }) => sum + bytes, 0);
    if (unpacked > largestUnpacked || (await stat(path)).size > largestFile) throw new Error('This workbook is too large.');
    for (const entry of entries) if (!(await zip.read(entry))) throw new Error('This workbook is damaged.');
  } finally {
    await zip.close();
  }
}

export const isWorkbook = (bytes: Buffer): boolean => workbookStart.test(bytes.toString('latin1', 0, 200));

/** Many programs write rows of text and call the file .xls. */
function textAsBook(bytes: Buffer): Book {
  if (!holdsRows(bytes)) throw new Error('This file is no workbook.');
  const { headers, rows } = _parseCsvBuffer(bytes, Infinity);
  const all = [headers, ...rows];
  const none = (): [] => [];
  return {
    names: ['Sheet1'],
    rowsOf: () => all,
    rowsWithLinks: () => all,
    mergedDown: none,
    formulasOf: none,
    isHidden: () => false,
  };
}

function parse(bytes: Buffer): WorkBook {
  try {
    return read(bytes, { dense: true, raw: true, cellNF: true, cellText: false, cellHTML: false, sheetRows: lastRow });
  } catch (error) {
    const isLocked = /password/i.test(String(error)) || bytes.includes('EncryptedPackage', 0, 'utf16le');
    throw new Error(isLocked ? 'This workbook is protected by a password.' : 'This file is no workbook.', { cause: error });
  }
}

/** The last day that a spreadsheet knows, 9999-12-31. */
const lastDay = 2_958_465;
/** Postcodes and article numbers are numbers that a format fills up with zeros. */
const padded = /^0[0\\ -]*0$/;
/** Hours that go on past a day, as `36:00`. */
const isDuration = /\[[hms]+\]/i;

function numberText(number: number, format: string, from1904: boolean): string {
  if (!Number.isFinite(number)) return '';
  if (isDuration.test(format)) return SSF.format(format, number);
  if (number >= 0 && number <= lastDay && SSF.is_date(format)) return dateText(number, from1904);
  if (padded.test(format) && Number.isInteger(number)) return SSF.format(format, number);
  return isPercent(format) ? `${fifteenDigits(number * 100)}%` : String(fifteenDigits(number));
}

function textOf(cell: CellObject | undefined, from1904: boolean): string {
  const { t: type, v: value = '', z: format = '' } = cell ?? {};
  if (type === 'e') return '';
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE';
  return typeof value === 'number' ? numberText(value, String(format), from1904) : String(value);
}

/** A link, or the formula that makes one. */
const outward = /^(?:HYPERLINK\(")?(?:mailto:([^?"]+)|(https?:[^"]+))/i;

/** The address on the web that a cell leads to, whatever it shows. */
function linkOf(cell: CellObject | undefined, row: number, column: number): { row: number; column: number; address: string }[] {
  const [, mail, site] = cell?.l || cell?.f ? (outward.exec(cell.l?.Target ?? cell.f ?? '') ?? []) : [];
  return mail || site ? [{ row, column, address: mail ?? site! }] : [];
}

/** Reads a workbook (.xlsx, .xlsm, .xlsb, .xls, .ods, .numbers) where it is called: for threads with `workbookLimits`. */
export async function openBook(path: string): Promise<Book> {
  await checkSize(path);
  const bytes = await readFile(path);
  if (!isWorkbook(bytes)) return textAsBook(bytes);
  const { SheetNames: names, Sheets: sheets, Workbook: settings } = parse(bytes);
  const from1904 = Boolean(settings?.WBProps?.date1904);
  let cellsLeft = mostCells;
  const cellsOf = (sheet: number): (CellObject[] | undefined)[] => {
    const name = names[sheet] ?? '';
    // The library passes over a sheet that it can't read, which must not look like an empty one.
    if (!sheets[name]) throw new Error(`The sheet “${name}” can’t be read.`);
    return (sheets[name]['!data'] ?? []).slice(0, lastRow);
  };
  const book: Book = {
    names,
    rowsOf(sheet) {
      const rows = Array.from(cellsOf(sheet), (cells = []) => cells);
      const widths = rows.map(({ length }) => Math.min(length, lastColumn));
      if ((cellsLeft -= widths.reduce((sum, width) => sum + width, 0)) < 0) throw new Error('This sheet has too many cells.');
      return rows.map((cells) => {
        const length = cells.slice(0, lastColumn).findLastIndex(Boolean) + 1;
        return Array.from({ length }, (_, column) => textOf(cells[column], from1904));
      });
    },
    rowsWithLinks(sheet) {
      const rows = book.rowsOf(sheet);
      const links = cellsOf(sheet).flatMap((cells = [], row) => cells.flatMap((cell, column) => linkOf(cell, row, column)));
      for (const [column, own = []] of Map.groupBy(links, (link) => link.column)) {
        const [shown, led] = [new Set(own.map(({ row }) => rows[row]?.[column])), new Set(own.map(({ address }) => address))];
        if (shown.size === 1 && led.size > 1) for (const { row, address } of own) rows[row]![column] = address;
      }
      return rows;
    },
    mergedDown: (sheet) =>
      (sheets[names[sheet] ?? '']?.['!merges'] ?? []).flatMap(({ s: start, e: end }) =>
        end.r > start.r ? [{ column: start.c, first: start.r, last: end.r }] : [],
      ),
    formulasOf: (sheet) =>
      cellsOf(sheet).flatMap((cells = [], row) =>
        cells.flatMap((cell, column): [number, number][] => (cell?.f || cell?.F ? [[row, column]] : [])),
      ),
    isHidden: (sheet) => Boolean(settings?.Sheets?.[sheet]?.Hidden),
  };
  return book;
}
