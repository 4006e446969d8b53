import { _listMap, companysPage, personsPage } from './column-names.ts';

export interface ListTable {
  headers: readonly string[];
  rows: readonly (readonly unknown[])[];
}
export interface ListShape {
  headers: string[];
  /** What each column holds: `email`, `company`, … */
  map: string[];
  people: boolean;
  companies: boolean;
  /** Those that hold anything. */
  rows: string[][];
}

const ofPeople = ['email', 'firstName', 'lastName', 'jobTitle', 'company'];

/** Directories list firms by their name, website and phone: the "Name" is then that of a company. */
function plainHeaders({ headers, rows }: ListTable): string[] {
  const map = _listMap(headers);
  const [name, site] = [map.indexOf('name'), map.indexOf('companyUrl')];
  const isDirectory = name >= 0 && site >= 0 && !ofPeople.some((field) => map.includes(field));
  return isDirectory && !rows.some((row) => personsPage.test(String(row[site]))) ? headers.with(name, 'Company') : [...headers];
}

/** Whether a table lists people, companies or both; null for any other table. */
export function _listShape(table: Partial<ListTable>): ListShape | null {
  if (!Array.isArray(table.headers) || !Array.isArray(table.rows) || !table.rows.length) return null;
  const headers = plainHeaders(table as ListTable);
  const map = _listMap(headers);
  const has = (...fields: string[]): boolean => fields.some((field) => map.includes(field));
  const people = has('email', 'lastName', 'name') && has('email', 'jobTitle', 'firstName', 'company', 'phone');
  const companies = has('company') || (has('companyUrl') && !people);
  const rows = (table.rows as readonly unknown[][]).filter((row) => row.some((cell) => String(cell ?? '').trim()));
  const least = has('email') ? 1 : 2;
  return (people || companies) && rows.length >= least ? { headers, map, people, companies, rows: rows as string[][] } : null;
}

/** A row's cells by what they hold; a column called "URL" may well hold the profiles of people. */
export function listRow(map: readonly string[], row: readonly unknown[]): { [field: string]: string } {
  const cells = map
    .map((field, at) => [field, String(row[at] ?? '').trim()] as const)
    .filter(([field, cell]) => field && !(field === 'linkedIn' && companysPage.test(cell)));
  return Object.fromEntries(cells.map(([field, cell]) => [field === 'companyUrl' && personsPage.test(cell) ? 'linkedIn' : field, cell]));
}
