import type { TableFile } from '#core/shared/table-file.ts';
import { _listMap } from '#book/imports/shared/column-names.ts';
import { peopleRows } from '#book/imports/shared/people-rows.ts';
import type { ProspectRow } from './prospects.ts';

/** The people of a sheet, by what its headings say; none where no column holds their addresses. */
export function prospectRows(table: Pick<TableFile, 'headers' | 'rows'>): ProspectRow[] {
  return _listMap(table.headers).includes('email') ? peopleRows(table) : [];
}
