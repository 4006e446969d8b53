import { answerThread } from '#core/server/thread.ts';
import { _sheetMapPeopleRows } from '../../shared/roster.ts';
import { _ftTablesFromFile } from './tables.ts';

/** A title may stand above the names of the columns. */
const searchedRows = 15;

await answerThread(async ({ path, sheet }: { path: string; sheet?: string }) => {
  for (const { header, rows } of await _ftTablesFromFile(path, sheet)) {
    const grid = [header, ...rows];
    const at = grid.slice(0, searchedRows).findIndex((row) => !_sheetMapPeopleRows(row, []).error);
    if (at >= 0) return _sheetMapPeopleRows(grid[at]!, grid.slice(at + 1)).rows;
  }
  throw new Error(_sheetMapPeopleRows([], []).error);
});
