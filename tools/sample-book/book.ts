import type { Company } from '#book/companies/shared/company.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { tableName, type AnyRecord, type BaseRecord, type RecordType, type RecordTypes, type Table } from '#core/shared/records.ts';
import { makeAudits } from './audits.ts';
import { makeAutomations } from './automations.ts';
import { makeCalendar, type Calendar } from './calendar.ts';
import { makeCalls } from './calls.ts';
import { makeClips } from './clips.ts';
import { makeCompany } from './companies.ts';
import { makeDeal } from './deals.ts';
import { makeDocuments } from './documents.ts';
import { makeEvents } from './events.ts';
import { summaryPage } from './summaries.ts';
import { homeCards, homeSlots } from './home.ts';
import { makeLead } from './leads.ts';
import { makeLife } from './life.ts';
import { makeLists, makePartners } from './lists.ts';
import { makePhoneNotes } from './phone-notes.ts';
import { makeSequences } from './sequences.ts';
import { makeTracked } from './tracked.ts';
import { makeTemplates } from './templates.ts';
import { inventThread, noticeThread, threadMails, toldThread, type Thread } from './mails.ts';
import { makePerson } from './people.ts';
import { makeBriefs } from './briefs.ts';
import { makeProposals } from './proposals.ts';
import { randomOf } from './random.ts';
import { products } from './words.ts';
import { makeActivity, makeNote } from './work.ts';
import { makePatch } from './patch.ts';
import { makeShares } from './shares.ts';
import { makeTeam } from './team.ts';
import { makeWebsite } from './website.ts';
import { makeZones } from './zones.ts';

export interface Size {
  companies: number;
  contacts: number;
  deals: number;
  mails: number;
  notes: number;
  activities: number;
  documents: number;
  zones: number;
  /** People in a sequence. */
  enrolled: number;
}

/** A company with its people, as the rest of the book hangs on it; the first company has the number 0. */
export interface Client {
  at: number;
  company: Company;
  people: Contact[];
}

export interface Row {
  table: Table;
  record: BaseRecord | AnyRecord;
}
export type Entry = Row | { link: readonly [string, string] };

const mostLeads = 500;

const isBoughtList = (companies: number): boolean => companies > 2000;

/** What a firm has gathered in a year. A very large book is a bought list with little behind most names. */
export function sizeFor(companies: number): Size {
  const times = (each: number): number => Math.round(companies * each);
  if (!isBoughtList(companies)) {
    const work = { contacts: times(3), deals: times(1.8), mails: times(24), notes: times(4), activities: times(6) };
    return { companies, ...work, documents: 6, zones: 4, enrolled: 12 };
  }
  const work = { contacts: times(1.5), deals: times(0.4), mails: times(0.5), notes: times(0.2), activities: times(0.3) };
  return { companies, ...work, documents: times(0.05), zones: times(0.002), enrolled: times(0.02) };
}

function row<Type extends RecordType>(table: Type, record: RecordTypes[Type]): Row {
  return { table, record };
}

/** A contact or a deal, and its link with its account. */
function* member<Type extends 'contact' | 'opportunity'>(table: Type, record: RecordTypes[Type]): Generator<Entry> {
  yield row(table, record);
  if (record.companyId) yield { link: [record.companyId, record.id] };
}

/** Gives each of `count` things to a company: one to every company while there are enough, then more to the first ones. */
function* shareOut(name: string, count: number, clients: Client[]): Generator<{ at: number; inCompany: number; client: Client }> {
  if (!clients.length) return;
  const random = randomOf(name);
  const given = new Map<Client, number>();
  for (let at = 0; at < count; at += 1) {
    const index = at < clients.length && count >= clients.length ? at : Math.floor(random.next() ** 2 * clients.length);
    const client = clients[index] as Client;
    const inCompany = given.get(client) ?? 0;
    given.set(client, inCompany + 1);
    yield { at, inCompany, client };
  }
}

/** More threads than a book of so many mails can take. */
function* threads(mails: number, clients: Client[], calendar: Calendar): Generator<{ key: string; thread: Thread }> {
  for (const client of clients) {
    const told = toldThread(client, calendar);
    if (told) yield { key: `told-${client.at + 1}`, thread: told };
  }
  for (const { at, inCompany, client } of shareOut('threads', mails, clients)) {
    yield { key: `${at + 1}`, thread: inventThread(at, inCompany, client, calendar) };
    if (at % 9 === 0) yield { key: `notice-${at + 1}`, thread: noticeThread(at / 9, calendar) };
  }
}

function* makeMails(count: number, clients: Client[], calendar: Calendar): Generator<Row> {
  const table = tableName('email');
  let left = count;
  for (const { key, thread } of threads(
    count,
    clients.filter(({ people }) => people.length),
    calendar,
  )) {
    for (const record of threadMails(key, thread, calendar)) {
      if (left-- <= 0) return;
      yield { table, record };
    }
  }
}

/** Every record of the book; the same for the same size and moment. */
export function* makeBook(size: Size, now: Date): Generator<Entry> {
  const calendar = makeCalendar(now);
  const openDeals = isBoughtList(size.companies) ? 0.125 : 0.55;
  const clients: Client[] = Array.from({ length: size.companies }, (_, at) => ({ at, company: makeCompany(at, calendar), people: [] }));
  for (const { company } of clients) yield row('company', company);
  for (const { at, inCompany, client } of shareOut('people', size.contacts, clients)) {
    const person = makePerson(at, inCompany, client.company, at < size.enrolled);
    client.people.push(person);
    yield* member('contact', person);
  }
  for (const { at, inCompany, client } of shareOut('deals', size.deals, clients))
    yield* member('opportunity', makeDeal(at, inCompany, client, calendar, openDeals));
  for (const { at, client } of shareOut('notes', size.notes, clients)) yield row('note', makeNote(at, client, calendar));
  for (const { at, client } of shareOut('activities', size.activities, clients)) yield row('activity', makeActivity(at, client, calendar));
  for (const [at, product] of products.entries()) yield row('product', { id: `product-${at + 1}`, ...product });
  for (let at = 0; at < clients.length / 5 && at < mostLeads; at += 1) yield row('lead', makeLead(at, clients.length, calendar));
  yield* makeLists(clients, calendar);
  yield* makePhoneNotes(clients, calendar);
  yield* makeAudits(clients, calendar);
  yield* makeCalls(clients, calendar);
  yield* makeEvents(clients, calendar);
  yield* makeClips(clients, calendar);
  // A small book is for a test, which may count its companies.
  if (clients.length >= 60) yield* makeLife(calendar);
  yield* makePartners(clients, calendar);
  if (clients.length > 1) yield* makeDocuments(clients, size.documents, now);
  yield* makeTemplates();
  yield homeCards;
  yield homeSlots;
  yield summaryPage;
  yield makeWebsite(calendar);
  yield* makeZones(clients, size.zones, calendar);
  yield* makeShares(clients, calendar);
  yield* makeTeam(clients, calendar);
  yield* makePatch(now);
  yield* makeSequences(Math.min(size.enrolled, size.contacts), now);
  yield* makeTracked(
    clients.flatMap(({ people }) => people),
    now,
  );
  yield* makeAutomations(clients, calendar);
  yield* makeProposals(clients, now);
  yield* makeBriefs(clients, now);
  yield* makeMails(size.mails, clients, calendar);
}
