import { firstAddress } from '#core/shared/header-addresses.ts';
import type { TableFile } from '#core/shared/table-file.ts';
import { _listMap } from '#book/imports/shared/column-names.ts';
import { peopleRows } from '#book/imports/shared/people-rows.ts';
import type { ProspectRow } from './prospects.ts';

type Table = Pick<TableFile, 'headers' | 'rows'>;

/** The first column most of whose cells are of a kind. */
function columnOf({ headers, rows }: Table, isKind: (cell: string) => boolean): number {
  return headers.findIndex((_, at) => {
    const filled = rows.flatMap((row) => row[at]?.trim() || []);
    return filled.length > 0 && filled.filter(isKind).length > filled.length / 2;
  });
}

const isWholeName = (cell: string): boolean => /^\p{Lu}[\p{L}'’.-]*(?:,? \p{L}[\p{L}'’.-]*){1,3}$/u.test(cell);

/** A list without headings: whose address it is stands in the column of names. */
function withoutHeadings(rows: Table['rows']): ProspectRow[] {
  const headers = Array.from({ length: Math.max(0, ...rows.map((row) => row.length)) }, () => '');
  const [address, name] = [(cell: string) => firstAddress(cell) !== '', isWholeName].map((isKind) => columnOf({ headers, rows }, isKind));
  if (address === undefined || address < 0) return [];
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
