import type { App } from '#core/server/app.ts';
import { readWorkbook } from '#core/server/workbook/workbook.ts';
import { isSum } from '#core/shared/table-file.ts';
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
const isFigure = (cell: string): boolean => /^[\d$€£,. %()-]+$/.test(cell);
const namesAccount = (cell: string): boolean => Boolean(fieldIn(_ACC_SYN.slice(0, 2), cell));

/** A title above the columns is no header: the columns' names are words, and one of them is the company's or its website's. */
function isHeader(row: readonly string[]): boolean {
  const cells = row.map((cell) => cell.trim()).filter(Boolean);
  const words = cells.filter((cell) => !isFigure(cell)).length;
  return cells.length >= 2 && words >= Math.ceil(cells.length / 2) && cells.some(namesAccount);
}

export async function _accountsSheetRead({ use }: App, docId: string, sheetIdx?: string | number): Promise<AccountsSheet> {
  const path = await use(documentFiling).pathOf(docId);
  if (!path) throw new Error('The file of this document is gone.');
  const all = await readWorkbook(path);
  const sheet = Math.min(Math.max(Number.parseInt(String(sheetIdx ?? 0), 10) || 0, 0), Math.max(0, all.length - 1));
  const place = { sheets: all.map(({ name }) => name), sheet };
  const grid = all[sheet]?.rows ?? [];
  const headerRow = grid.slice(0, searchedRows).findIndex(isHeader);
  if (headerRow < 0)
    return { ok: false, ...place, error: 'No header row names a company or website column, so this does not read as an account list.' };
  const filled = [...grid.entries()].filter(([at, row]) => at > headerRow && row.some((cell) => cell?.trim()));
  while (filled.length > 1 && isSum(filled.at(-1)?.[1])) filled.pop();
  const headers = (grid[headerRow] ?? []).map((cell) => cell.trim());
  return { ok: true, ...place, headerRow, headers, rows: filled.map(([, row]) => row), numbers: filled.map(([at]) => at + 1) };
}
