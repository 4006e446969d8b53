import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { onlyFilled } from '#core/shared/only-filled.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { shortenUrls } from '#mail/filing/shared/links.ts';
import type { Duplicate, ImportedMail } from '../../shared/import.ts';
import type { Email } from '../../shared/message.ts';
import { beginningOf } from '../../shared/reading/segments.ts';
import { mailFiling } from '../door.ts';
import { contactAt } from '../filing/context.ts';
import { tellFeatures } from '../hooks.ts';
import { textOfHtml } from '../mime/parse-message.ts';
import { bareMessageId, mailId } from '../sync/stored-mail.ts';
import { _impNameFor } from './name-for.ts';

const fields = ['messageId', 'inboxHidden', 'deletedAt', 'from', 'to', 'subject', 'date'] as const;
type Stored = Lite<(typeof fields)[number]>;

/** The same for two copies of one message that carry no Message-ID. */
function signatureOf({ from, to, subject, date }: { [Key in 'from' | 'to' | 'subject' | 'date']?: unknown }): string {
  const people = [from, to].map((line) =>
    _emailHeaderAddrs(line)
      .map(({ email }) => email)
      .sort()
      .join(),
  );
  return JSON.stringify([...people, String(subject ?? '').trim(), Date.parse(String(date)) || 0]);
}

/** Tells whether a stored mail is the same message. One that the user deleted never is: importing it again brings it back. */
function makeTest(mail: Email): (stored: Stored) => Duplicate {
  const messageId = bareMessageId(mail.messageId ?? '');
  const signature = signatureOf(mail);
  return function _test(stored) {
    const storedId = bareMessageId(String(stored.messageId ?? ''));
    if (stored.inboxHidden || stored.deletedAt) return '';
    if (messageId) return storedId === messageId ? 'message-id' : '';
    return !storedId && signatureOf(stored) === signature ? 'signature' : '';
  };
}

async function findDuplicate({ store }: App, mail: Email): Promise<{ id: string; duplicate: Duplicate }> {
  const _test = makeTest(mail);
  let found: { id: string; duplicate: Duplicate } = { id: mail.id, duplicate: '' };
  await eachInSteps(await store.findLiteSoon('email', fields), (stored) => {
    const duplicate = found.duplicate ? '' : _test(stored);
    if (duplicate) found = { id: stored.id, duplicate };
  });
  return found;
}

/** Other programs tell when a mail arrived, or leave the seconds out. */
const underwayMs = 2 * 60_000;

/** Finds the copy of a message that is here already, sent by the app or brought by the mailbox, where another program gives no Message-ID by which it would be known. */
export async function makeFetched({
  store,
}: App): Promise<(mail: { dir: 'in' | 'out'; addr: string; subject: string; sentAt: string }) => string | undefined> {
  const keyOf = (dir: unknown, addr: unknown, subject: unknown): string =>
    JSON.stringify([dir, String(addr ?? '').toLowerCase(), comparable(subject)]);
  const copies = new Map<string, { id: string; time: number }[]>();
  function note(key: string, id: string, date: unknown): void {
    const known = copies.get(key) ?? [];
    known.push({ id, time: Date.parse(String(date)) });
    copies.set(key, known);
  }
  const synced = ['dir', 'addr', 'subject', 'date', 'messageId', 'inboxHidden', 'deletedAt'] as const;
  await eachInSteps(await store.findLiteSoon('email', synced), ({ id, dir, addr, subject, date, messageId, inboxHidden, deletedAt }) => {
    if (messageId && !inboxHidden && !deletedAt) note(keyOf(dir, addr, subject), id, date);
  });
  const own = ['status', 'to', 'subject', 'sentAt', 'inboxHidden', 'deletedAt'] as const;
  await eachInSteps(await store.findLiteSoon('email_send', own), ({ id, status, to, subject, sentAt, inboxHidden, deletedAt }) => {
    if (status !== 'sent' || inboxHidden || deletedAt) return;
    for (const { email } of _emailHeaderAddrs(to)) note(keyOf('out', email, subject), id, sentAt);
  });
  return ({ dir, addr, subject, sentAt }) =>
    copies.get(keyOf(dir, addr, subject))?.find(({ time }) => Math.abs(time - Date.parse(sentAt)) <= underwayMs)?.id;
}

/** Logs a message on its thread, its company and its contact, unless it is stored already. */
export async function importMail(app: App, sent: ImportedMail, more: Partial<Email> = {}): Promise<{ id: string; duplicate: Duplicate }> {
  const mail = { ...more, ...mailOf(app, sent) };
  const found = await findDuplicate(app, mail);
  if (!found.duplicate) await putOnFile(app, mail);
  const stored = app.store.get('email', found.id);
  const files = sent.attachments ?? more.attachments ?? [];
  if (stored) await tellFeatures(app, (hooks) => hooks.onImport?.(stored, files, app));
  return found;
}

async function putOnFile(app: App, mail: Email): Promise<void> {
  const filing = app.use(mailFiling);
  const context = await filing._mailCtxCached(app.loadConfig());
  const contact = contactAt(mail.contactEmail || mail.addr || '', context);
  const companyId = mail.companyId || filing.aboutFor(mail, context) || filing._mailResolveCompanyMemo(mail, mail.dir!, context);
  await app.store.put('email', { ...mail, ...(companyId && { companyId }), ...(contact && { contactId: contact.id }) });
}

function mailOf(app: App, sent: ImportedMail): Email {
  const {
    from = '',
    to = '',
    cc = '',
    subject = '',
    html = '',
    body = textOfHtml(html),
    messageId = '',
    source = '',
    companyId = '',
  } = sent;
  const dir = /^(?:out|outbound|sent)$/i.test(sent.direction ?? '') ? 'out' : 'in';
  const date = new Date(Date.parse(sent.sentAt ?? '') || app.now()).toISOString();
  const contactEmail = _emailHeaderAddrs(sent.contactEmail)[0]?.email ?? '';
  const addr = contactEmail || (_emailHeaderAddrs(dir === 'out' ? to : from)[0]?.email ?? '');
  const headers = new Map([
    ['message-id', bareMessageId(messageId)],
    ['date', date],
    ['from', from],
    ['to', to],
    ['subject', subject],
  ]);
  const sender = _emailHeaderAddrs(from)[0]?.email ?? '';
  const texts = {
    messageId,
    from,
    fromName: _impNameFor(sent, sender),
    to,
    cc,
    subject,
    body: shortenUrls(body),
    html,
    snippet: beginningOf(shortenUrls(body)),
    source,
    companyId,
    contactEmail,
    addr,
  };
  const given = onlyFilled(texts);
  return { id: mailId({ headers, body }), dir, date, inboxUnread: false, ...(dir === 'out' && { kind: 'sent' }), ...given };
}
