import type { Table } from '#core/server/csv.ts';
import type { SheetOffer } from '#core/shared/shell.ts';
import { plain } from '#records/shared/record-texts.ts';

export interface Person {
  name: string;
  email: string;
}
/** What a sheet lists, each once. */
export interface Listed {
  kind: SheetOffer['kind'];
  companies: string[];
  people: Person[];
}

const columns = {
  email: /e-?mail/,
  first: /^(first|given)\b/,
  last: /^(last|family|sur) ?(name)?\b/,
  name: /^(full |contact |person )?name$|^(contact|person)$/,
  company: /^(company|account|organi[sz]ation|firm|employer|customer)( name)?$/,
  website: /^(company )?(web ?site|url|domain|homepage)$/,
};
type Column = keyof typeof columns;

const fewestRows = 2;

/** Under which index each known column stands. */
function columnsOf(headers: string[]): Partial<Record<Column, number>> {
  const known: Partial<Record<Column, number>> = {};
  headers.forEach((header, index) => {
    const title = plain(header.replaceAll('_', ' '));
    const column = (Object.keys(columns) as Column[]).find((key) => known[key] === undefined && columns[key].test(title));
    if (column) known[column] = index;
  });
  return known;
}

/** Most rows have what makes the column worth reading. */
function isMostly(values: string[], fits: (value: string) => boolean): boolean {
  return values.filter(fits).length * 2 > values.length;
}

/** Reads a table as a list of companies, of people, or of both; nothing for any other table. */
export function judgeSheet({ headers, rows }: Table): Listed | undefined {
  const filled = rows.filter((row) => row.some((cell) => cell.trim()));
  const known = columnsOf(headers);
  const cells = (column: Column): string[] => filled.map((row) => row[known[column] ?? -1]?.trim() ?? '');
  const [emails, firsts, lasts] = [cells('email'), cells('first'), cells('last')];
  const hasPeople = isMostly(emails, (value) => value.includes('@')) || (isMostly(firsts, Boolean) && isMostly(lasts, Boolean));
  // A list that names only companies calls their column "Name" as often as not.
  const ownColumn = known.company === undefined && known.website !== undefined && !hasPeople ? 'name' : 'company';
  const companies = cells(ownColumn);
  const hasCompanies = isMostly(companies, Boolean);
  if (filled.length < fewestRows || (!hasPeople && !hasCompanies)) return undefined;
  const names = cells('name');
  const people = filled.map((_, at) => ({ name: `${firsts[at]} ${lasts[at]}`.trim() || names[at] || '', email: emails[at] ?? '' }));
  return {
    kind: !hasPeople ? 'companies' : hasCompanies ? 'both' : 'people',
    companies: hasCompanies ? once(companies, plain) : [],
    people: hasPeople ? once(people, ({ name, email }) => plain(email || name)) : [],
  };
}

function once<Value>(values: Value[], keyOf: (value: Value) => string): Value[] {
  const found = new Map(values.map((value) => [keyOf(value), value]));
  found.delete('');
  return [...found.values()];
}
