import { route, type Route } from '#core/shared/route.ts';
import { peopleMap } from '#book/imports/shared/people-rows.ts';

const columnNames = {
  email: ['email', 'e-mail', 'email address', 'work email', 'business email'],
  firstName: ['first name', 'firstname', 'first'],
  lastName: ['last name', 'lastname', 'last', 'surname'],
  name: ['name', 'full name', 'contact', 'contact name', 'attendee', 'attendee name'],
  company: ['company', 'company name', 'account', 'account name', 'organization', 'organisation', 'employer'],
  jobTitle: ['title', 'job title', 'jobtitle', 'role', 'position'],
  city: ['city', 'company city', 'hq city'],
  state: ['state', 'company state', 'hq state', 'province', 'st', 'region'],
  personCity: ['person city', 'contact city'],
  personState: ['person state', 'contact state'],
};
export type PersonRow = Record<
  'email' | 'firstName' | 'lastName' | 'name' | 'company' | 'jobTitle' | 'city' | 'state' | 'personCity' | 'personState',
  string
>;

/** The people of a sheet: the rows that have an address or a company. A row is a list of cells, or an object by header. */
export function _sheetMapPeopleRows(headers: readonly string[], rows: readonly object[]): { error: string; rows: PersonRow[] } {
  const map = peopleMap(headers);
  const columns = Object.entries(columnNames).map(([field, names]) => {
    const at = map.indexOf(field);
    return [field, at < 0 ? headers.findIndex((header) => names.includes(header.trim().toLowerCase())) : at] as const;
  });
  if (!columns.some(([field, at]) => at >= 0 && (field === 'email' || field === 'company')))
    return { error: 'Need an Email column, or Company (+ Title) columns.', rows: [] };
  const cell = (row: object, at: number): string => String(Reflect.get(row, Array.isArray(row) ? at : (headers[at] ?? '')) ?? '').trim();
  const people = rows.map((row) => Object.fromEntries(columns.map(([field, at]) => [field, cell(row, at)])) as PersonRow);
  return { error: '', rows: people.filter(({ email, company }) => email.indexOf('@') > 0 || company) };
}

export interface RosterPerson {
  first: string;
  last: string;
  title: string;
  company: string;
  email: string;
  city: string;
  state: string;
  /** What they were found by among the records; empty when they were not. */
  match: '' | 'email' | 'name and company';
  companyKnown: boolean;
}
/** The people of a document's table, compared with the records. */
export const documentRoster: Route<{ id: string; sheet?: string }, { ok: true; people: RosterPerson[] }> = route(
  'GET',
  '/api/documents/:id/roster',
);
