import { everyAddress } from '#core/shared/header-addresses.ts';
import type { TableFile } from '#core/shared/table-file.ts';
import { isMailChoice, refusesMail } from '#book/contacts/shared/contact-status.ts';
import { placeNamed } from '#insight/maps/shared/location.ts';
import { _listMap, fillMap, type Headings } from './column-names.ts';
import { listRow } from './list-shape.ts';

/** A place belongs to the company unless its heading says that it is the person's. A second number is the mobile one. */
const others: Headings = [
  ['mobile', /^(?:mobile|cell)(?: ?phone)?(?: ?(?:number|no\.?))?$/i],
  ['personCity', /^(?:person|contact|attendee|home) ?(?:city|town)$/i],
  ['personState', /^(?:person|contact|attendee|home) ?(?:state|province|region)$/i],
  ['city', /^(?:(?:company|hq|headquarters) ?)?(?:city|town)$/i],
  ['state', /^(?:(?:company|hq|headquarters) ?)?(?:state|province|region)$|^st$/i],
  ['location', /^(?:(?:company|hq) ?)?(?:location|headquarters|hq|address)$/i],
];

/** What each column of a list of people holds; empty for those that nobody reads. */
export function peopleMap(headers: readonly string[]): string[] {
  const map = _listMap(headers).map((field, at) => field || (isMailChoice(headers[at]!) ? 'unsubscribed' : ''));
  return fillMap(map, others, headers);
}

/** A row without its company's place, since a trade show lists headquarters; for somebody who has no company it is their own. */
export function placeOfPerson({ city, state, ...person }: { [field: string]: string }, hasCompany: boolean): { [field: string]: string } {
  if (hasCompany || person['personCity'] || person['personState']) return person;
  return { ...person, ...(city && { personCity: city }), ...(state && { personState: state }) };
}

/**
 * A person's row with bare addresses. Lists also hold `mailto:` links, names before an address, and two in one cell; "n/a"
 * or "none" is said of whoever has none, and mail can't go there.
 */
export function withAddresses<Row extends { [field: string]: string }>(row: Row): Row {
  const read = (cell = ''): string[] => {
    const shown = cell.replace(/[\u200b-\u200f\u2060\ufeff\u00ad]/g, '');
    return shown.match(everyAddress) ?? (shown.includes('@') ? [shown.trim()] : []);
  };
  const [email, second] = read(row['email']);
  const [other = second] = read(row['altEmail']);
  const found = { ...row, ...(email && { email }), ...(other && { altEmail: other }) };
  if (row['email'] && !email) delete found['email'];
  if (row['altEmail'] && !other) delete found['altEmail'];
  return found;
}

/** The people of a sheet, with where they and their companies are and who wants no mail, by what its headings say. */
export function peopleRows({ headers, rows }: Pick<TableFile, 'headers' | 'rows'>): { [field: string]: string }[] {
  const map = peopleMap(headers);
  // An export may have a column for each kind of mail.
  const choices = headers.flatMap((header, at) => (isMailChoice(header) ? [at] : []));
  return rows.map((cells) => {
    const { location = '', unsubscribed: _, ...row } = listRow(map, cells);
    return withAddresses({
      ...(location && !row['city'] && placeNamed(location)),
      ...row,
      ...(choices.some((at) => refusesMail(headers[at]!, cells[at])) && { unsubscribed: 'yes' }),
    });
  });
}
