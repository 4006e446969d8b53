import type { App } from '#core/server/app.ts';
import { holdsText, isFigure, withoutEnd } from '#core/server/table-rows.ts';
import { readWorkbook } from '#core/server/workbook/workbook.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { _ACC_SYN, fieldIn } from '../../shared/column-names.ts';

interface Place {
  sheets: string[];
  sheet: number;
}
/** `numbers` are those of the rows in the sheet, from 1. */
export type AccountsSheet = Place &
  ({ ok: true; headerRow: number; headers: string[]; rows: string[][]; numbers: number[] } | { ok: false; error: string });

const searchedRows = 15;
const namesAccount = (cell: string): boolean => Boolean(fieldIn(_ACC_SYN.slice(0, 2), cell));

/** A title above the columns is no header: the columns' names are words, and one of them is the company's or its website's. */
function isHeader(row: readonly string[]): boolean {
  const cells = row.map((cell) => cell.trim()).filter(Boolean);
  const words = cells.filter((cell) => !isFigure(cell)).length;
  return cells.length >= 2 && words >= Math.ceil(cells.length / 2) && cells.some(namesAccount);
}

/** The names of groups of columns stand above the columns' own. */
function headerIn(grid: readonly string[][]): number {
  const found = grid.slice(0, searchedRows).findIndex(isHeader);
  const below = grid[found + 1];
  const isGroups = found >= 0 && below && isHeader(below) && below.filter(Boolean).length > grid[found]!.filter(Boolean).length;
  return isGroups ? found + 1 : found;
}

/** Reads a sheet by its number; without one, the first that lists accounts. */
export async function _accountsSheetRead({ use }: App, docId: string, sheetIdx?: string | number): Promise<AccountsSheet> {
  const path = await use(documentFiling).pathOf(docId);
  if (!path) throw new Error('The file of this document is gone.');
  const all = await readWorkbook(path);
  const asked = sheetIdx === undefined ? all.findIndex(({ rows }) => headerIn(rows) >= 0) : Number.parseInt(String(sheetIdx), 10);
  const sheet = Math.min(Math.max(asked || 0, 0), Math.max(0, all.length - 1));
  const place = { sheets: all.map(({ name }) => name), sheet };
  const grid = all[sheet]?.rows ?? [];
  const headerRow = headerIn(grid);
  if (headerRow < 0)
    return { ok: false, ...place, error: 'No header row names a company or website column, so this does not read as an account list.' };
  const filled = [...withoutEnd(grid.slice(headerRow + 1)).entries()].filter(([, row]) => holdsText(row));
  const headers = (grid[headerRow] ?? []).map((cell) => cell.trim());
  return { ok: true, ...place, headerRow, headers, rows: filled.map(([, row]) => row), numbers: filled.map(([at]) => at + headerRow + 2) };
}
