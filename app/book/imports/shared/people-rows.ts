import type { TableFile } from '#core/shared/table-file.ts';
import { _geoParseLoc } from '#insight/maps/shared/location.ts';
import { _listMap } from './column-names.ts';
import { listRow } from './list-shape.ts';

/** A place belongs to the company unless its heading says that it is the person's. */
const places: readonly (readonly [field: string, heading: RegExp])[] = [
  ['personCity', /^(?:person|contact|attendee|home) ?(?:city|town)$/i],
  ['personState', /^(?:person|contact|attendee|home) ?(?:state|province|region)$/i],
  ['city', /^(?:(?:company|hq|headquarters) ?)?(?:city|town)$/i],
  ['state', /^(?:(?:company|hq|headquarters) ?)?(?:state|province|region)$|^st$/i],
  ['location', /^(?:(?:company|hq) ?)?(?:location|headquarters|hq|address)$/i],
];

/** The people of a sheet, with where they and their companies are, by what its headings say. */
export function peopleRows({ headers, rows }: Pick<TableFile, 'headers' | 'rows'>): { [field: string]: string }[] {
  const map = _listMap(headers).map(
    (field, at) => field || (places.find(([, heading]) => heading.test(headers[at]!.trim().replaceAll('_', ' ')))?.[0] ?? ''),
  );
  return rows.map((cells) => {
    const { location = '', ...row } = listRow(map, cells);
    return { ...(location && !row['city'] && _geoParseLoc(location)), ...row };
  });
}
