// The one builder of what a phone carries: its own pull, the push to the relay and the file all hold the same.
import { people } from '#book/contacts/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { accountMail } from '#mail/mailbox/server/door.ts';
import { _mailHappened, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { recentEvents, rosters, type Roster } from '../events.ts';
import { _mailRow, zoneEntry, type MailLine } from './rows.ts';

/** Of each mail table, for each account. */
const newestMails = 25;
/** Of its notes and of its activities: fifty busy accounts must find room. */
const newestRows = 50;

type Line = Record<string, string>;
export interface BundledAccount {
  company: Line;
  contacts: Line[];
  deals: Line[];
  notes: Line[];
  activities: Line[];
  mail: MailLine[];
  zones: Record<string, unknown>[];
}
export interface Bundle {
  at: string;
  accounts: BundledAccount[];
  events: ({ id: string; name: string } & Partial<Roster>)[];
}

const lineOf = (record: object, fields: string, more: Line = {}): Line => ({
  ...Object.fromEntries(`id updatedAt ${fields}`.split(' ').map((field) => [field, firstText(record, field)])),
  ...more,
});

/** The latest first, by the first of these fields that a row has. */
const newest = (rows: readonly AnyRecord[], ...times: string[]): AnyRecord[] =>
  rows.toSorted((a, b) => (Date.parse(firstText(b, ...times)) || 0) - (Date.parse(firstText(a, ...times)) || 0)).slice(0, newestRows);

/** `accountOf` tells the account of the contacts that were read. */
function _acctOfRow(row: object, accountOf: ReadonlyMap<string, string>): string | undefined {
  const named = (type: string): string =>
    firstText(row, `${type}Id`) || (firstText(row, 'entityType') === type ? firstText(row, 'entityId') : '');
  return named('company') || accountOf.get(named('contact'));
}

async function bundleAccount(app: App, company: AnyRecord): Promise<BundledAccount> {
  const { store } = app;
  const { id } = company;
  const contacts = (await app.use(people).of({ companyId: id })).map(({ record }) => record).filter((one) => !isUnderReview(one));
  const contactIds = contacts.map((contact) => contact.id);
  const accountOf = new Map(contactIds.map((contactId) => [contactId, id]));
  const rowsOf = async (table: string, byEntity = true): Promise<AnyRecord[]> => {
    const wanted = { companyId: [id], contactId: contactIds, ...(byEntity && { entityId: [id, ...contactIds] }) };
    return (await store.findAny(tableName(table), wanted)).filter((row) => !isUnderReview(row) && _acctOfRow(row, accountOf) === id);
  };
  const stored = await app.use(accountMail)(id, contacts);
  // What the app sent comes back from the mailbox as a copy.
  const messageIdOf = (row: object): string => firstText(row, 'messageId').replace(/[<>\s]/g, '');
  const sent = new Set(stored.email_send.map(messageIdOf).filter(Boolean));
  const config = app.loadConfig();
  const me = { name: ownName(config), email: config.userEmail || config.gmailEmail || '' };
  const mail: MailLine[] = [];
  for (const table of ['email', 'email_send'] as const) {
    const when = (row: object): string => firstText(row, 'sentAt', 'date', 'createdAt');
    const real = (stored[table] as AnyMail[]).filter(
      (row) =>
        (_acctOfRow(row, accountOf) ?? id) === id &&
        !row.inboxHidden &&
        (table === 'email' ? !sent.has(messageIdOf(row)) : _mailHappened(row)),
    );
    const latest = real.sort((a, b) => when(b).localeCompare(when(a))).slice(0, newestMails);
    await eachInSteps(latest, (row) => mail.push(_mailRow((store.get(table, row.id) ?? row) as AnyMail, table, me)));
  }
  return {
    company: lineOf(company, 'companyUrl companyPhone companyIndustry companyAddress companyCity companyState', {
      name: displayName('company', company),
    }),
    contacts: contacts.map((contact) =>
      lineOf(contact, 'email mobile jobTitle', {
        name: personName(contact) || firstText(contact, 'name'),
        phone: firstText(contact, 'phone', 'directPhone', 'workPhone'),
      }),
    ),
    deals: (await rowsOf('opportunity', false)).map((deal) => lineOf(deal, 'name stage amount closeDate nextStep')),
    notes: newest(await rowsOf('note'), 'date', 'createdAt').map((note) =>
      lineOf(note, 'date title contactId', { text: firstText(note, 'text', 'content', 'body').slice(0, 6000) }),
    ),
    activities: newest(await rowsOf('activity'), 'dueDate', 'date', 'createdAt').map((activity) =>
      lineOf(activity, 'activityType subject status dueDate date contactId'),
    ),
    mail: mail.sort((a, b) => firstText(b, 'sentAt').localeCompare(firstText(a, 'sentAt'))),
    zones: (await store.find('prospect_room', { entityId: id })).map(zoneEntry),
  };
}

export async function buildBundle(app: App, accountIds: readonly string[]): Promise<Bundle> {
  const accounts: BundledAccount[] = [];
  for (const id of new Set(accountIds)) {
    const company = app.store.get(tableName('company'), id);
    if (company) accounts.push(await bundleAccount(app, company));
  }
  const events = (await recentEvents(app)).map((event) => ({
    id: event.id,
    name: firstText(event, 'name', 'title'),
    ...app.use(rosters).get(event.id),
  }));
  return { at: new Date(app.now()).toISOString(), accounts, events };
}
