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

const sumWords = /^(?:(?:grand |sub)?total|(?:gesamt)?summe|gesamt|somme|totale|suma):?$/i;

/** The line under a sheet that adds up its numbers, and is nobody's. */
function isSum(row: readonly string[]): boolean {
  const [first = '', ...others] = row.map((cell) => String(cell ?? '').trim()).filter(Boolean);
  return sumWords.test(first) && others.every((cell) => /\d/.test(cell) && !/\p{L}{4}|@/u.test(cell));
}

/** Whether a table lists people, companies or both; null for any other table. */
export function _listShape(table: Partial<ListTable>): ListShape | null {
  if (!Array.isArray(table.headers) || !Array.isArray(table.rows) || !table.rows.length) return null;
  const headers = plainHeaders(table as ListTable);
  const map = _listMap(headers);
  const has = (...fields: string[]): boolean => fields.some((field) => map.includes(field));
  const people = has('email', 'lastName', 'name') && has('email', 'jobTitle', 'firstName', 'company', 'phone');
  const companies = has('company') || (has('companyUrl') && !people);
  const filled = (table.rows as string[][]).filter((row) => row.some((cell) => String(cell ?? '').trim()));
  const rows = isSum(filled.at(-1) ?? []) ? filled.slice(0, -1) : filled;
  const least = has('email') ? 1 : 2;
  return (people || companies) && rows.length >= least ? { headers, map, people, companies, rows } : null;
}

/** A row's cells by what they hold; a column called "URL" may well hold the profiles of people. */
export function listRow(map: readonly string[], row: readonly unknown[]): { [field: string]: string } {
  const cells = map
    .map((field, at) => [field, String(row[at] ?? '').trim()] as const)
    .filter(([field, cell]) => field && !(field === 'linkedIn' && companysPage.test(cell)));
  return Object.fromEntries(cells.map(([field, cell]) => [field === 'companyUrl' && personsPage.test(cell) ? 'linkedIn' : field, cell]));
}
