import type { Table } from '#core/server/csv.ts';
import type { SheetOffer } from '#core/shared/sheet-offer.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { _listMap } from '../../shared/column-names.ts';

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

const fewestRows = 2;

/** Most rows have what makes the column worth reading. */
function isMostly(values: string[], fits: (value: string) => boolean): boolean {
  return values.filter(fits).length * 2 > values.length;
}

/** Reads a table as a list of companies, of people, or of both; nothing for any other table. */
export function judgeSheet({ headers, rows }: Table): Listed | undefined {
  const filled = rows.filter((row) => row.some((cell) => cell.trim()));
  const map = _listMap(headers);
  const cells = (field: string): string[] => filled.map((row) => row[map.indexOf(field)]?.trim() ?? '');
  const [emails, firsts, lasts] = [cells('email'), cells('firstName'), cells('lastName')];
  const hasPeople = isMostly(emails, (value) => value.includes('@')) || (isMostly(firsts, Boolean) && isMostly(lasts, Boolean));
  // A list that names only companies calls their column "Name" as often as not.
  const ownColumn = !map.includes('company') && map.includes('companyUrl') && !hasPeople ? 'name' : 'company';
  const companies = cells(ownColumn);
  const hasCompanies = isMostly(companies, Boolean);
  if (filled.length < fewestRows || (!hasPeople && !hasCompanies)) return undefined;
  const names = cells('name');
  const people = filled.map((_, at) => ({ name: `${firsts[at]} ${lasts[at]}`.trim() || names[at] || '', email: emails[at] ?? '' }));
  return {
    kind: !hasPeople ? 'companies' : hasCompanies ? 'both' : 'people',
    companies: hasCompanies ? once(companies, comparableName) : [],
    people: hasPeople ? once(people, ({ name, email }) => comparableName(email || name)) : [],
  };
}

function once<Value>(values: Value[], keyOf: (value: Value) => string): Value[] {
  const found = new Map(values.map((value) => [keyOf(value), value]));
  found.delete('');
  return [...found.values()];
}
