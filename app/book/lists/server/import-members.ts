import { splitName } from '#book/contacts/shared/person-name.ts';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { refuse } from '#core/server/reply.ts';
import { _sheetParse } from '#core/server/table-file.ts';
import { newId, tableName } from '#core/shared/records.ts';
import { _listMap } from '#book/imports/shared/column-names.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { rows as recordRows } from '#book/records/server/door.ts';
import { importMembers, type MembersImport, type Wanted } from '../shared/member-routes.ts';
import { findList, noSuchList, type StoredList } from './answer-lists.ts';
import { wantedOf } from './answer-members.ts';
import { companiesOnFile, type CompaniesOnFile } from './companies-on-file.ts';

/** What a row says of a person, by the fields that its columns hold. */
type Person = { [field: string]: string };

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
    if (!['email', 'name', 'lastName'].some((field) => columns.includes(field))) return refuse(400, 'No column of this file names people.');
    const people = table.rows.map((row) => personIn(columns, row));
    const unread = table.total - table.rows.filter((row) => row.some((cell) => cell?.trim())).length;
    return { ok: true, ...(await takePeople(app, list, people)), ...(unread > 0 && { unread }) };
  },
  { maxBytes: largest },
);

function personIn(columns: readonly string[], row: readonly string[]): Person {
  const person: Person = {};
  for (const [at, field] of columns.entries()) if (field && row[at]?.trim()) person[field] = row[at].trim();
  const { first, last } = splitName(person['name'] ?? '');
  return { ...(last && { firstName: first, lastName: last }), ...person };
}

const isReachable = ({ email = '' }: Person): boolean => email.includes('@');

/** People with an address become members, others are to be found; a row that names nobody is passed over. */
async function takePeople(app: App, list: StoredList, people: readonly Person[]): Promise<Omit<MembersImport, 'ok'>> {
  const members = await addMembers(app, list.record.id, people.filter(isReachable));
  const others = people.filter((person) => !isReachable(person)).map(wantedFrom);
  const named = others.filter((one) => one !== undefined);
  return { ...members, wanted: await addWanted(app, list, named), skipped: others.length - named.length };
}

async function addMembers(
  app: App,
  listId: string,
  people: readonly Person[],
): Promise<Pick<MembersImport, 'added' | 'newContacts' | 'newCompanies'>> {
  const counts = { added: 0, newContacts: 0, newCompanies: 0 };
  const byEmail = await contactsByEmail(app);
  const companies = await companiesOnFile(app);
  const members = new Set(app.store.getLinked(listId));
  for (const person of people) {
    const email = person['email']!.toLowerCase();
    if (!byEmail.has(email)) {
      const company = await companyOf(companies, person, email);
      byEmail.set(email, await createContact(app, { ...person, email, companyId: company.id ?? '' }));
      counts.newContacts += 1;
      counts.newCompanies += Number(company.isNew);
    }
    const id = byEmail.get(email)!;
    counts.added += Number(!members.has(id));
    members.add(id);
    await app.store.link(listId, id);
    const due = pause();
    if (due) await due;
  }
  return counts;
}

async function createContact({ store }: App, person: Person): Promise<string> {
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

async function contactsByEmail({ use }: App): Promise<Map<string, string>> {
  const contacts = await use(recordRows).read('contact', ['email', 'altEmail']);
  const byEmail = new Map<string, string>();
  for (const { id, email, altEmail } of contacts)
    for (const one of [altEmail, email]) if (one) byEmail.set(String(one).trim().toLowerCase(), id);
  return byEmail;
}

/** The company that a row names, made when it is not on file; a mail domain helps to find one, but names none. */
async function companyOf(
  companies: CompaniesOnFile,
  { company, companyUrl, companyIndustry }: Person,
  email: string,
): Promise<{ id?: string; isNew: boolean }> {
  const domain = _domainFromEmail(email);
  const site = companyUrl || (isFreeMail(domain) ? '' : domain);
  const known = companies.find({ companyName: company, companyUrl: site });
  if (known) return { id: known, isNew: false };
  if (!company) return { isNew: false };
  const account = { companyName: company, ...(site && { companyUrl: site }), ...(companyIndustry && { companyIndustry }) };
  return { id: await companies.create(account), isNew: true };
}

function wantedFrom({ name, firstName = '', lastName = '', company, jobTitle }: Person): Wanted | undefined {
  const full = name || `${firstName} ${lastName}`.trim();
  const key = `${full} at ${company ?? ''}`.toLowerCase();
  return full ? { key, name: full, ...(company && { company }), ...(jobTitle && { jobTitle }) } : undefined;
}
