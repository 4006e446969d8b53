import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import type { Store } from '#core/server/store.ts';
import type { Config } from '#core/shared/config.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { _trackOpenSuspect, type TrackedOpens } from '#outreach/tracking/shared/open-suspect.ts';
import { _cAddrs } from '../shared/inbox-lists.ts';
import { isPrivateMail } from '../shared/mailbox-side.ts';
import { directionOf, timeOf, type AnyMail, type Email, type EmailSend, type MailTable } from '../shared/message.ts';
import { mailTexts, noSubject, recordMail, type HistoryMail, type RecordMail } from '../shared/record-mail.ts';
import { _zvAttMetaOf } from '../shared/slim-files.ts';
import { findMail } from './find-mail.ts';
import { counterpartOf } from './mail-index/describe.ts';
import { mailTables, newestFirst } from './mail-index/mail-index.ts';
import { leanMails } from './mail-index/sources.ts';
import { keyOf } from './mail-index/tables.ts';
import { conversationTest, eventTest, mailInScope, scopeOf, scopeOfRecipients, type ScopedMail } from './record-scope.ts';

const most = 300;

function filesOf({ attMeta, attachments }: Email & EmailSend): HistoryMail['files'] {
  const files = attMeta ?? _zvAttMetaOf(attachments) ?? [];
  const kept = files.flatMap(({ name, mime, inline, cleared }, idx) => (name && !inline && !cleared ? [{ idx, name, mime }] : []));
  return kept.length ? kept : undefined;
}

/** Finds one of the page's contacts by id, else by address. */
function contactFinder(contacts: readonly Contact[]): (id: string | undefined, address: string) => Contact | undefined {
  const keyed = contacts.flatMap((contact) =>
    [contact.id, ..._cAddrs(contact).map((one) => `email:${one}`)].map((key) => [key, contact] as const),
  );
  const byKey = new Map(keyed.toReversed());
  return (id, address) => byKey.get(id ?? '') ?? byKey.get(`email:${address}`);
}

const tracks = tableName('email_track');
const trackKey = (who: unknown, subject: unknown): string => `${who}|${String(subject ?? '').trim()}`.toLowerCase();

/** Finds the tracking row of one of some sends: by its token, else by whom it went to and its subject. */
async function trackFinder(store: Store, sends: readonly AnyMail[]): Promise<(send: AnyMail) => AnyRecord | undefined> {
  const addressOf = (send: AnyMail): string => counterpartOf(send, 'out');
  const rows = await store.findAny(tracks, {
    contactId: sends.flatMap(({ contactId }) => contactId || []),
    toKey: sends.flatMap((send) => addressOf(send) || []),
  });
  const byKey = new Map<string, AnyRecord>();
  await eachInSteps(rows, (row) => [row['contactId'], row['toKey']].forEach((who) => who && byKey.set(trackKey(who, row['subject']), row)));
  return function _trkFor(send) {
    const own = send.trackId ? store.get(tracks, send.trackId) : null;
    return own ?? byKey.get(trackKey(send.contactId, send.subject)) ?? byKey.get(trackKey(addressOf(send), send.subject));
  };
}

function marksOf(track: AnyRecord): Pick<HistoryMail, 'opened' | 'openSuspect' | 'clicked' | 'clickScanned'> {
  const clickScanned = Boolean(track['clickSuspect']);
  const [opened, clicked] = [Number(track['openCount']) > 0, Number(track['clickCount']) > 0 && !clickScanned];
  return { opened, openSuspect: _trackOpenSuspect(track as TrackedOpens), clicked, clickScanned };
}

const asStored = ['messageId', 'inReplyTo', 'references', 'cc', 'snippet', 'mailClass', 'sequenceName', 'stepNum', 'totalSteps'] as const;

/** What is empty is left out: a page is sent hundreds of these. */
function shown(row: AnyMail, table: MailTable, contactFor: ReturnType<typeof contactFinder>, config: Config): HistoryMail {
  const { id, subject } = row;
  const dir = directionOf(row, table);
  const address = counterpartOf(row, dir);
  const contact = contactFor(row.contactId, address);
  const contactEmail = address || contact?.email?.toLowerCase();
  const { status, kind, source } =
    table === 'email' ? { status: dir === 'in' ? 'received' : 'sent', kind: 'synced', source: row.source || 'inbox-sync' } : row;
  const given = {
    ...Object.fromEntries(asStored.map((field) => [field, row[field]])),
    status,
    kind,
    source,
    contactEmail,
    contactId: row.contactId || contact?.id,
    contactName:
      (contact && displayName('contact', contact)) || row.contactName || _emailHeaderAddrs(dir === 'in' ? row.from : row.to)[0]?.name,
    from: row.from || row.fromAddr || (dir === 'in' && row.addr),
    to: [row.to || contactEmail || []].flat().join(', '),
    archived: row.inboxArchived,
    files: filesOf(row),
    isPrivate: isPrivateMail(row, dir, config),
  };
  const known = onlyFilled(given);
  return { id, subject: subject || noSubject, sentAt: timeOf(row), dir, direction: dir === 'in' ? 'inbound' : 'outbound', ...known };
}

interface Stored {
  table: MailTable;
  row: AnyMail;
}

async function storedRows(store: Store, mails: readonly ScopedMail[]): Promise<Stored[]> {
  const byKey = new Map<string, Stored>();
  for (const table of mailTables) {
    const ids = mails.flatMap(({ tbl, id }) => (tbl === table ? id : []));
    for (const row of await leanMails(store, table, ids)) byKey.set(keyOf({ tbl: table, id: row.id }), { table, row });
  }
  return mails.flatMap((mail) => byKey.get(keyOf(mail)) ?? []);
}

/** What was written from the record's page, and the answers: who got it need not be one of the record's people. */
async function writtenFrom(app: App, id: string): Promise<ScopedMail[]> {
  const sends = await app.store.find('email_send', { recordId: id });
  if (!sends.length) return [];
  const theirs = await mailInScope(app, scopeOfRecipients(app, sends));
  const isOfThese = conversationTest(sends);
  const rows = (await storedRows(app.store, theirs)).filter(({ row }) => row.recordId === id || isOfThese(row));
  const written = new Set(rows.map(({ table, row }) => keyOf({ tbl: table, id: row.id })));
  return theirs.filter((mail) => written.has(keyOf(mail)));
}

async function mailOf(app: App, type: string, id: string): Promise<Pick<RecordMail, 'emails' | 'total'>> {
  const scope = await scopeOf(app, type, id);
  const ofPeople = await mailInScope(app, scope);
  const known = new Set(ofPeople.map(keyOf));
  const written = (await writtenFrom(app, id)).filter((mail) => !known.has(keyOf(mail)));
  const inScope = written.length ? [...ofPeople, ...written].toSorted(newestFirst) : ofPeople;
  const _evRelevant = scope.eventSends && eventTest(id, scope.eventSends);
  const ofEvent = _evRelevant && (await storedRows(app.store, inScope)).filter(({ row }) => _evRelevant(row));
  const latest = ofEvent?.slice(0, most) ?? (await storedRows(app.store, inScope.slice(0, most)));
  const sends = new Set(latest.flatMap(({ row, table }) => (directionOf(row, table) === 'out' && !row.syncedFromInstall ? row : [])));
  // A lead's mail names them, though they are no contact yet.
  const lead = type === 'lead' ? (app.store.get('lead', id) as Contact | null) : null;
  const [contactFor, trackFor] = [contactFinder([...scope.contacts, ...(lead ? [lead] : [])]), await trackFinder(app.store, [...sends])];
  const emails: HistoryMail[] = [];
  const config = app.loadConfig();
  await eachInSteps(latest, ({ row, table }) => {
    const track = sends.has(row) && trackFor(row);
    emails.push({ ...shown(row, table, contactFor, config), ...(track && marksOf(track)) });
  });
  return { emails, total: (ofEvent ?? inScope).length };
}

/** The pictures of the people who are on file, by their address. */
function photosOf({ store }: App, emails: readonly HistoryMail[]): { [address: string]: string } {
  const people = new Map(emails.flatMap(({ contactId, contactEmail }) => (contactId && contactEmail ? [[contactEmail, contactId]] : [])));
  const photos = [...people].map(([address, id]) => [
    address,
    store.get('contact_photo', id)?.photo || firstText((store.get('contact', id) ?? {}) as AnyRecord, 'photo', 'photoUrl'),
  ]);
  return Object.fromEntries(photos.filter(([, photo]) => photo));
}

const longest = 20_000;

async function textsOf({ store }: App, ids: readonly string[]): Promise<{ [id: string]: string }> {
  const texts: { [id: string]: string } = {};
  for (const id of ids.slice(0, most)) {
    const { mail } = findMail(store, id) ?? {};
    if (mail) texts[id] = (mail.bodyText || mail.plainAll || mail.body || mail.snippet || '').slice(0, longest);
    await pause();
  }
  return texts;
}

export const recordMailRoutes: Answered[] = [
  answer(recordMail, { id: z.string(), type: z.string().optional() }, async ({ id, type = 'company' }, app) => {
    const { emails, total } = await mailOf(app, type, id);
    const people = new Set(emails.flatMap(({ contactEmail }) => contactEmail || []));
    return { emails, total, contactCount: people.size, photos: photosOf(app, emails) };
  }),
  answer(mailTexts, { ids: z.string() }, async ({ ids }, app) => ({ texts: await textsOf(app, ids.split(',')) })),
];
