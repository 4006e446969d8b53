import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { makePause } from '#core/server/pause.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { firstText } from '#records/shared/first-text.ts';
import { _mailHappened, otherAddress, wasSent, type Email, type EmailSend } from '../shared/message.ts';
import { mailTexts, recordMail, type HistoryMail } from '../shared/record-mail.ts';

/** By what a mail is known to be a record's. */
interface Owners {
  companyId: string;
  contactIds: ReadonlySet<string>;
  addresses: ReadonlySet<string>;
}

function addressesOf(records: readonly AnyRecord[]): string[] {
  return records.flatMap((record) => [firstText(record, 'email', 'contactEmail'), firstText(record, 'altEmail')]).flatMap((email) => email.toLowerCase() || []);
}

function ownersOf({ store }: App, type: string, id: string): Owners {
  if (type === 'company') return { companyId: id, contactIds: new Set(), addresses: new Set() };
  const record = isTableName(type) ? store.get(type, id) : null;
  const linked = type === 'opportunity' ? [record?.['contactId'], ...store.getLinked(id)] : [id];
  const people = linked.flatMap((one) => (typeof one === 'string' && store.get('contact', one)) || []) as AnyRecord[];
  return { companyId: '', contactIds: new Set(people.map((one) => one.id)), addresses: new Set(addressesOf(record ? [record, ...people] : people)) };
}

const marks = ['companyId', 'contactId', 'contactEmail', 'addr', 'email', 'date', 'sentAt'] as const;
const most = 300;

/** The ids of a record's latest mails in one table, found without reading a mail whole. */
async function latest({ store }: App, table: 'email' | 'email_send', { companyId, contactIds, addresses }: Owners): Promise<string[]> {
  await store.findLiteWarm(table, marks);
  const theirs = store.findLite(table, marks).filter((row) => {
    if (companyId) return row.companyId === companyId;
    return contactIds.has(String(row.contactId)) || [row.contactEmail, row.addr, row.email].some((address) => address && addresses.has(String(address).toLowerCase()));
  });
  const time = (row: (typeof theirs)[number]): string => String(row.sentAt ?? row.date ?? '');
  return theirs.toSorted((a, b) => time(b).localeCompare(time(a))).slice(0, most).map((row) => row.id);
}

function shown(row: Email | EmailSend, isOut: boolean): HistoryMail {
  const { id, subject = '', kind, status, sequenceName, snippet, mailClass, from, fromAddr, date, sentAt, createdAt } = row as Email & EmailSend;
  const [other] = _emailHeaderAddrs(isOut ? row.to : from);
  const contactEmail = otherAddress(isOut ? { ...row, from: String(row.to ?? '') } : row);
  const given = { from: from || fromAddr, kind, status, sequenceName, snippet, mailClass, contactName: (row as EmailSend).contactName || other?.name };
  const known = Object.fromEntries(Object.entries(given).filter(([, value]) => value));
  return { id, subject, sentAt: sentAt || date || createdAt || '', direction: isOut ? 'outbound' : 'inbound', ...(contactEmail && { contactEmail }), ...known };
}

async function mailOf(app: App, type: string, id: string): Promise<HistoryMail[]> {
  const owners = ownersOf(app, type, id);
  const sent = app.store.findLeanIds('email_send', await latest(app, 'email_send', owners)).filter((row) => _mailHappened(row) && !row.inboxHidden);
  // A message of the app's own also comes back from the mailbox, as a copy in its Sent folder.
  const known = new Set(sent.flatMap(({ messageId }) => messageId || []));
  const synced = app.store.findLeanIds('email', await latest(app, 'email', owners)).filter((row) => !row.inboxHidden && !known.has(row.messageId ?? ''));
  const all = [...sent.map((row) => shown(row, row.kind !== 'inbound')), ...synced.map((row) => shown(row, wasSent(row)))];
  return all.toSorted((a, b) => b.sentAt.localeCompare(a.sentAt)).slice(0, most);
}

/** The pictures that the people with these addresses have. */
async function photosOf({ store }: App, people: ReadonlySet<string>): Promise<{ [address: string]: string }> {
  await store.findLiteWarm('contact', ['email']);
  const known = store.findLite('contact', ['email']).filter(({ email }) => people.has(String(email ?? '').toLowerCase()));
  const contacts = store.findLeanIds('contact', known.map(({ id }) => id));
  return Object.fromEntries(contacts.flatMap((contact) => {
    const photo = firstText(contact as object as AnyRecord, 'photo', 'photoUrl');
    return photo ? [[(contact.email ?? '').toLowerCase(), photo]] : [];
  }));
}

const longest = 20_000;

async function textsOf({ store }: App, ids: readonly string[]): Promise<{ [id: string]: string }> {
  const texts: { [id: string]: string } = {};
  const pause = makePause();
  for (const id of ids.slice(0, most)) {
    const row = (store.get('email', id) ?? store.get('email_send', id)) as (Email & EmailSend) | null;
    if (row) texts[id] = (row.bodyText || row.body || row.snippet || '').slice(0, longest);
    await pause();
  }
  return texts;
}

export const recordMailRoutes: Answered[] = [
  answer(recordMail, { id: z.string(), type: z.string().optional() }, async ({ id, type = 'company' }, app) => {
    const emails = await mailOf(app, type, id);
    const people = new Set(emails.flatMap(({ contactEmail }) => contactEmail || []));
    return { emails, contactCount: people.size, photos: await photosOf(app, people) };
  }),
  answer(mailTexts, { ids: z.string() }, async ({ ids }, app) => ({ texts: await textsOf(app, ids.split(',')) })),
];
