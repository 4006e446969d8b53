import { answerThread } from '#core/server/thread.ts';
import { _sheetMapPeopleRows } from '../../shared/roster.ts';
import { _ftTablesFromFile } from './tables.ts';

/** A title may stand above the names of the columns. */
const searchedRows = 15;

const sizeOf = (row: readonly string[]): number => row.filter((cell) => cell.trim()).length;

await answerThread(async ({ path, sheet }: { path: string; sheet?: string }) => {
  for (const { header, rows } of await _ftTablesFromFile(path, sheet)) {
    const grid = [header, ...rows];
    const isHeading = (row: readonly string[] = []): boolean => !_sheetMapPeopleRows(row, []).error;
    const first = grid.slice(0, searchedRows).findIndex(isHeading);
    // The names of groups of columns stand above the columns' own.
    const at = first >= 0 && isHeading(grid[first + 1]) && sizeOf(grid[first + 1]!) > sizeOf(grid[first]!) ? first + 1 : first;
    if (at >= 0) return _sheetMapPeopleRows(grid[at]!, grid.slice(at + 1)).rows;
  }
  throw new Error(_sheetMapPeopleRows([], []).error);
});
