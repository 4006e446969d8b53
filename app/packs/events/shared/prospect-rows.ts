import { firstAddress } from '#core/shared/header-addresses.ts';
import type { TableFile } from '#core/shared/table-file.ts';
import { _listMap } from '#book/imports/shared/column-names.ts';
import { peopleRows } from '#book/imports/shared/people-rows.ts';
import type { ProspectRow } from './prospects.ts';

type Table = Pick<TableFile, 'headers' | 'rows'>;

/** The column that holds addresses, whatever it is called: "Attendee contact" does, too. */
function addressColumn({ headers, rows }: Table): number {
  return headers.findIndex((_, at) => {
    const filled = rows.flatMap((row) => row[at]?.trim() || []);
    return filled.length > 0 && filled.filter((cell) => firstAddress(cell)).length > filled.length / 2;
  });
}

/** The people of a sheet, by what its headings say; none where no column holds their addresses. A bare list of these has no heading. */
export function prospectRows({ headers, rows }: Table): ProspectRow[] {
  const isNamed = _listMap(headers.map((heading) => (firstAddress(heading) ? '' : heading))).includes('email');
  if (!isNamed && headers.some(firstAddress)) return prospectRows({ headers: headers.map(() => ''), rows: [headers, ...rows] });
  if (isNamed) return peopleRows({ headers, rows });
  const at = addressColumn({ headers, rows });
  return at < 0 ? [] : peopleRows({ headers: headers.with(at, 'Email'), rows });
}
