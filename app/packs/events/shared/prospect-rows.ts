import { firstAddress } from '#core/shared/header-addresses.ts';
import type { TableFile } from '#core/shared/table-file.ts';
import { _listMap } from '#book/imports/shared/column-names.ts';
import { peopleRows } from '#book/imports/shared/people-rows.ts';
import type { ProspectRow } from './prospects.ts';

type Table = Pick<TableFile, 'headers' | 'rows'>;

/** The first column most of whose cells are of a kind. */
function columnOf({ headers, rows }: Table, isKind: (cell: string, row: readonly string[]) => boolean): number {
  return headers.findIndex((_, at) => {
    const filled = rows.filter((row) => row[at]?.trim());
    return filled.length > 0 && filled.filter((row) => isKind(row[at]!.trim(), row)).length > filled.length / 2;
  });
}

const isWholeName = (cell: string): boolean => /^\p{Lu}[\p{L}'’.-]*(?:,? \p{L}[\p{L}'’.-]*){1,3}$/u.test(cell);

/** Whether a part of an address holds a word of a name. */
const isIn = (part: string = '', name: string): boolean =>
  name
    .toLowerCase()
    .split(/[^\p{L}]+/u)
    .some((word) => word.length > 1 && part.toLowerCase().includes(word));

/** A list without headings: whose address it is stands in the column of names. A company may have a column like that, too. */
function withoutHeadings(rows: Table['rows']): ProspectRow[] {
  const headers = Array.from({ length: Math.max(0, ...rows.map((row) => row.length)) }, () => '');
  const address = columnOf({ headers, rows }, (cell) => firstAddress(cell) !== '');
  if (address < 0) return [];
  const partsOf = (row: readonly string[]): string[] => firstAddress(row[address] ?? '').split('@');
  const named = columnOf({ headers, rows }, (cell, row) => isWholeName(cell) && isIn(partsOf(row)[0], cell));
  const name = named < 0 ? columnOf({ headers, rows }, (cell, row) => isWholeName(cell) && !isIn(partsOf(row)[1], cell)) : named;
  return peopleRows({ headers: headers.map((_, at) => (at === address ? 'Email' : at === name ? 'Name' : '')), rows });
}

/** The people of a sheet, by what its headings say; none where no column holds their addresses. A bare list of these has no heading. */
export function prospectRows({ headers, rows }: Table): ProspectRow[] {
  if (!headers.length) return withoutHeadings(rows);
  const isNamed = _listMap(headers.map((heading) => (firstAddress(heading) ? '' : heading))).includes('email');
  if (!isNamed && headers.some(firstAddress)) return withoutHeadings([headers, ...rows]);
  if (isNamed) return peopleRows({ headers, rows });
  // Whatever it is called: "Attendee contact" holds addresses, too.
  const at = columnOf({ headers, rows }, (cell) => firstAddress(cell) !== '');
  return at < 0 ? [] : peopleRows({ headers: headers.with(at, 'Email'), rows });
}
