import { addressFields, addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { areOthers } from '#book/contacts/shared/same-person.ts';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { _sheetParse } from '#core/server/table-file.ts';
import { newId, tableName } from '#core/shared/records.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { rowsLeftOut, type TableFile } from '#core/shared/table-file.ts';
import { recipientLine } from '#core/shared/typed-recipients.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { importLog } from '#book/imports/server/door.ts';
import { _listMap } from '#book/imports/shared/column-names.ts';
import { type ImportItem, summaryOf } from '#book/imports/shared/import-log.ts';
import { peopleRows, placeOfPerson } from '#book/imports/shared/people-rows.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { rows as recordRows } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { nameIndex, peopleCalled, type Names } from '#book/search/server/door.ts';
import { importMembers, type MembersImport, type Wanted } from '../shared/member-routes.ts';
import { findList, noSuchList, type StoredList } from './answer-lists.ts';
import { wantedOf } from './answer-members.ts';
import { companiesOnFile, type CompaniesOnFile } from './companies-on-file.ts';

/** What a row says of a person, by the fields that its columns hold. */
type Person = { [field: string]: string };
interface Noted {
  /** For the import history. */
  items: ImportItem[];
}

const largest = 40 * 1024 * 1024;

export const answerImportMembers: Answered = answer(
  importMembers,
  { recordId: z.string(), base64: z.string(), filename: z.string() },
  async ({ recordId, base64, filename }, app) => {
    const list = findList(app, recordId);
    if (!list) return noSuchList();
    const table = await _sheetParse(Buffer.from(base64, 'base64'), filename).catch((error: Error) => error);
    if (table instanceof Error) return refuse(400, table.message);
    const columns = _listMap(table.headers);
    const has = (...fields: string[]): boolean => fields.some((field) => columns.includes(field));
    const addresses = addressesAlone(table);
    if (!addresses && !has('email', 'name', 'lastName') && !(has('company') && has('jobTitle')))
      return refuse(400, 'Need an Email column, or Company (+ Title) columns.');
    const unread = rowsLeftOut(table);
    const { items, ...taken } = await takePeople(app, list, (addresses ?? peopleRows(table)).map(personIn));
    const about = { kind: 'upload', source: filename, label: filename, entityType: 'contact' };
    await app.use(importLog)._recordImportLog({ ...about, summary: summaryOf(items), items });
    return { ok: true, ...taken, ...(unread > 0 && { unread }) };
  },
  { maxBytes: largest },
);

/** The people of a file without headings that holds nothing but addresses, with or without their names. */
function addressesAlone({ headers, rows }: TableFile): Person[] | undefined {
  const cells = [headers, ...rows].flat().filter((cell) => cell.trim());
  if (!cells.length || !cells.every((cell) => cell.includes('@'))) return undefined;
  return _emailHeaderAddrs(recipientLine(cells.join('\n'))).map(({ name, email }) => ({ name, email }));
}

function personIn(row: Person): Person {
  const person = onlyFilled(row);
  const { first, last } = splitName(person['name'] ?? '');
  return { ...(last && { firstName: first, lastName: last }), ...person };
}

const isReachable = ({ email = '' }: Person): boolean => email.indexOf('@') > 0;

/** People with an address become members, and so do those on file; others are to be found. A row that names nobody is passed over. */
async function takePeople(app: App, list: StoredList, people: readonly Person[]): Promise<Omit<MembersImport, 'ok'> & Noted> {
  const members = await addMembers(app, list.record.id, people.filter(isReachable));
  const unreachable = people.filter((person) => !isReachable(person));
  const known = await addKnown(app, list.record.id, unreachable);
  const others = known.others.map(wantedFrom);
  const named = others.filter((one) => one !== undefined);
  return {
    ...members,
    added: members.added + known.added,
    items: [...members.items, ...known.items],
    wanted: await addWanted(app, list, named),
    skipped: others.length - named.length,
  };
}

/** The one on file whom a row names and whose address it brings. */
function withoutAddress(app: App, names: Names, person: Person): string | undefined {
  const found = peopleCalled(app, names, displayName('contact', person), person['company'] ?? '').filter(
    ({ type, id }) => type === 'contact' && !addressesHeld(app.store.get(type, id) ?? {}).length,
  );
  return found.length === 1 ? found[0]!.id : undefined;
}

/** Puts people without an address on the list by their name at their company; between two namesakes there the user chooses. */
async function addKnown(app: App, listId: string, people: readonly Person[]): Promise<Noted & { added: number; others: Person[] }> {
  const names = await app.use(nameIndex)();
  const members = new Set(app.store.getLinked(listId));
  const before = members.size;
  const items: ImportItem[] = [];
  const others: Person[] = [];
  for (const person of people) {
    const due = pause();
    if (due) await due;
    const name = displayName('contact', person);
    const found = peopleCalled(app, names, name, person['company'] ?? '').filter(({ type }) => type === 'contact');
    if (found.length !== 1) {
      others.push(person);
      continue;
    }
    const { id } = found[0]!;
    items.push({ entityType: 'contact', name, outcome: 'duplicate', matchedId: id, matchedName: name, via: 'name' });
    members.add(id);
    await app.store.link(listId, id);
  }
  return { added: members.size - before, items, others };
}

async function addMembers(
  app: App,
  listId: string,
  people: readonly Person[],
): Promise<Pick<MembersImport, 'added' | 'newContacts' | 'newCompanies'> & Noted> {
  const counts = { added: 0, newContacts: 0, newCompanies: 0 };
  const items: ImportItem[] = [];
  const byEmail = await contactsByEmail(app);
  const companies = await companiesOnFile(app);
  const names = await app.use(nameIndex)();
  const members = new Set(app.store.getLinked(listId));

  async function addContact(person: Person, email: string): Promise<string> {
    const company = await companyOf(companies, person, email);
    counts.newContacts += 1;
    counts.newCompanies += Number(company.isNew);
    // Whoever was placed by their address is at a company that their row doesn't name.
    const named = { company: firstText(app.store.get('company', company.id ?? '') ?? {}, 'companyName'), ...person };
    return createContact(app, { ...named, email, companyId: company.id ?? '' });
  }

  for (const person of people) {
    const email = person['email']!.toLowerCase();
    const about = { entityType: 'contact', name: displayName('contact', person) || email };
    const sharing = byEmail.get(email) ?? [];
    // Who has the same address may be somebody else at the office.
    const known = sharing.find((one) => !areOthers(person, app.store.get('contact', one) ?? {}));
    const reached = known ? undefined : withoutAddress(app, names, person);
    if (reached) await app.store.patch('contact', reached, { email });
    const id = known ?? reached ?? (await addContact(person, email));
    if (!known) byEmail.set(email, [...sharing, id]);
    if ((known || reached) && person['unsubscribed']) await app.store.patch('contact', id, { unsubscribed: true } as object);
    items.push(
      known
        ? { ...about, outcome: 'duplicate', matchedId: id, matchedName: about.name, via: 'email' }
        : { ...about, outcome: reached ? 'updated' : 'created', id },
    );
    counts.added += Number(!members.has(id));
    members.add(id);
    await app.store.link(listId, id);
    const due = pause();
    if (due) await due;
  }
  return { ...counts, items };
}

async function createContact({ store }: App, row: Person): Promise<string> {
  const person = placeOfPerson(row, Boolean(row['companyId']));
  const { id } = await store.put(tableName('contact'), { source: 'list-import', ...person, id: newId('Cont-') }, { reason: 'import' });
  return id;
}

/** Gives the number of those who were not looked for yet. */
async function addWanted({ store }: App, list: StoredList, people: readonly Wanted[]): Promise<number> {
  const wanted = new Map(wantedOf(list).map((one) => [one.key, one]));
  const before = wanted.size;
  for (const one of people) wanted.set(one.key, one);
  if (wanted.size > before) await store.patch(list.type, list.record.id, { _wanted: [...wanted.values()] });
  return wanted.size - before;
}

async function contactsByEmail({ use }: App): Promise<Map<string, string[]>> {
  const contacts = await use(recordRows).read('contact', addressFields);
  const byEmail = new Map<string, string[]>();
  for (const contact of contacts)
    for (const address of addressesHeld(contact)) byEmail.set(address, [...(byEmail.get(address) ?? []), contact.id]);
  return byEmail;
}

/** The company that a row names, made when it is not on file; a mail domain helps to find one, but names none. */
async function companyOf(
  companies: CompaniesOnFile,
  { company, companyUrl, companyIndustry, city, state }: Person,
  email: string,
): Promise<{ id?: string; isNew: boolean }> {
  const domain = _domainFromEmail(email);
  const site = companyUrl || (isFreeMail(domain) ? '' : domain);
  const known = companies.find({ companyName: company, companyUrl: site });
  if (known) return { id: known, isNew: false };
  if (!company) return { isNew: false };
  const account = {
    companyName: company,
    ...(site && { companyUrl: site }),
    ...(companyIndustry && { companyIndustry }),
    ...(city && { companyCity: city }),
    ...(state && { companyState: state }),
  };
  return { id: await companies.create(account), isNew: true };
}

/** Where a sheet names no people, whoever has the job at the company is to be found. */
function wantedFrom({ name, firstName = '', lastName = '', company, jobTitle }: Person): Wanted | undefined {
  const full = name || `${firstName} ${lastName}`.trim() || (company && jobTitle);
  const key = `${full} at ${company ?? ''}`.toLowerCase();
  return full ? { key, name: full, ...(company && { company }), ...(jobTitle && { jobTitle }) } : undefined;
}
