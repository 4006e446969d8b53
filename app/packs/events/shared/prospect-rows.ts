import type { TableFile } from '#core/shared/table-file.ts';
import { _listMap } from '#book/imports/shared/column-names.ts';
import { listRow } from '#book/imports/shared/list-shape.ts';
import { _geoParseLoc } from '#insight/maps/shared/location.ts';
import type { ProspectRow } from './prospects.ts';

/** A place belongs to the company unless its heading says that it is the person's. */
const places: readonly (readonly [field: string, heading: RegExp])[] = [
  ['personCity', /^(?:person|contact|attendee|home) ?(?:city|town)$/i],
  ['personState', /^(?:person|contact|attendee|home) ?(?:state|province|region)$/i],
  ['city', /^(?:(?:company|hq|headquarters) ?)?(?:city|town)$/i],
  ['state', /^(?:(?:company|hq|headquarters) ?)?(?:state|province|region)$/i],
  ['location', /^(?:(?:company|hq) ?)?(?:location|headquarters|hq|address)$/i],
];

/** The people of a sheet, by what its headings say; none where no column holds their addresses. */
export function prospectRows({ headers, rows }: Pick<TableFile, 'headers' | 'rows'>): ProspectRow[] {
  const known = _listMap(headers);
  if (!known.includes('email')) return [];
  const map = known.map(
    (field, at) => field || (places.find(([, heading]) => heading.test(headers[at]!.trim().replaceAll('_', ' ')))?.[0] ?? ''),
  );
  return rows.map((cells) => {
    const { location = '', ...row } = listRow(map, cells);
    return { ...(location && !row['city'] && _geoParseLoc(location)), ...row };
  });
}
