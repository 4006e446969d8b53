import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { pause } from '#core/server/pause.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _mailHappened, otherAddress, wasSent, type Email, type EmailSend } from '../shared/message.ts';
import { mailTexts, recordMail, type HistoryMail } from '../shared/record-mail.ts';
import { _zvAttMetaOf } from '../shared/slim-files.ts';

/** The fields by which a mail is a record's, each with the values that it may hold. */
type Marks = { [Field in 'companyId' | 'contactId' | 'contactEmail' | 'addr' | 'email']?: string[] };

function marksOf({ store }: App, type: string, id: string): Marks {
  if (type === 'company') return { companyId: [id] };
  const record = isTableName(type) ? store.get(type, id) : null;
  const linked = type === 'opportunity' ? [record?.['contactId'], ...store.getLinked(id)] : [id];
  const people = linked.flatMap((one) => (typeof one === 'string' && store.get('contact', one)) || []) as AnyRecord[];
  const addresses = [record ?? { id }, ...people].flatMap((one) => [firstText(one, 'email', 'contactEmail'), firstText(one, 'altEmail')]);
  const known = addresses.flatMap((address) => address.toLowerCase() || []);
  return { contactId: people.map((one) => one.id), contactEmail: known, addr: known, email: known };
}

const most = 300;

async function rowsOf({ store }: App, table: 'email' | 'email_send', marks: Marks): Promise<(Email & EmailSend)[]> {
  const rows = (await store.findAny(table, marks)) as (Email & EmailSend)[];
  return rows.filter((row) => !row.inboxHidden && !row.deletedAt);
}

function filesOf({ attMeta, attachments }: Email & EmailSend): HistoryMail['files'] {
  const files = attMeta ?? _zvAttMetaOf(attachments) ?? [];
  const kept = files.flatMap(({ name, mime, inline, cleared }, idx) => (name && !inline && !cleared ? [{ idx, name, mime }] : []));
  return kept.length ? kept : undefined;
}

function shown(row: Email | EmailSend, isOut: boolean): HistoryMail {
  const {
    id,
    subject = '',
    kind,
    status,
    sequenceName,
    snippet,
    mailClass,
    contactId,
    from,
    fromAddr,
    date,
    sentAt,
    createdAt,
  } = row as Email & EmailSend;
  const [other] = _emailHeaderAddrs(isOut ? row.to : from);
  const contactEmail = otherAddress(isOut ? { ...row, from: String(row.to ?? '') } : row);
  const given = {
    from: from || fromAddr,
    kind,
    status,
    sequenceName,
    snippet,
    mailClass,
    contactId,
    contactName: (row as EmailSend).contactName || other?.name,
    files: filesOf(row as Email & EmailSend),
  };
  const known = Object.fromEntries(Object.entries(given).filter(([, value]) => value));
  return {
    id,
    subject,
    sentAt: sentAt || date || createdAt || '',
    direction: isOut ? 'outbound' : 'inbound',
    ...(contactEmail && { contactEmail }),
    ...known,
  };
}

async function mailOf(app: App, type: string, id: string): Promise<HistoryMail[]> {
  const marks = marksOf(app, type, id);
  const [sent, synced] = await Promise.all([rowsOf(app, 'email_send', marks), rowsOf(app, 'email', marks)]);
  const happened = sent.filter(_mailHappened);
  // A message of the app's own also comes back from the mailbox, as a copy in its Sent folder.
  const known = new Set(happened.flatMap(({ messageId }) => messageId || []));
  const others = synced.filter(({ messageId }) => !messageId || !known.has(messageId));
  const all = [...happened.map((row) => shown(row, row.kind !== 'inbound')), ...others.map((row) => shown(row, wasSent(row)))];
  return all.toSorted((a, b) => b.sentAt.localeCompare(a.sentAt)).slice(0, most);
}

/** The pictures of the people who are on file, by their address. */
function photosOf({ store }: App, emails: readonly HistoryMail[]): { [address: string]: string } {
  const people = new Map(emails.flatMap(({ contactId, contactEmail }) => (contactId && contactEmail ? [[contactEmail, contactId]] : [])));
  const photos = [...people].map(([address, id]) => [
    address,
    firstText((store.get('contact', id) ?? {}) as AnyRecord, 'photo', 'photoUrl'),
  ]);
  return Object.fromEntries(photos.filter(([, photo]) => photo));
}

const longest = 20_000;

async function textsOf({ store }: App, ids: readonly string[]): Promise<{ [id: string]: string }> {
  const texts: { [id: string]: string } = {};
  for (const id of ids.slice(0, most)) {
    const row = (store.get('email', id) ?? store.get('email_send', id)) as (Email & EmailSend) | null;
    if (row) texts[id] = (row.bodyText || row.plainAll || row.body || row.snippet || '').slice(0, longest);
    await pause();
  }
  return texts;
}

export const recordMailRoutes: Answered[] = [
  answer(recordMail, { id: z.string(), type: z.string().optional() }, async ({ id, type = 'company' }, app) => {
    const emails = await mailOf(app, type, id);
    const people = new Set(emails.flatMap(({ contactEmail }) => contactEmail || []));
    return { emails, contactCount: people.size, photos: photosOf(app, emails) };
  }),
  answer(mailTexts, { ids: z.string() }, async ({ ids }, app) => ({ texts: await textsOf(app, ids.split(',')) })),
];
