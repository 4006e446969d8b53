import type { App } from '#core/server/app.ts';
import { sortInSteps } from '#core/server/sort-in-steps.ts';
import { isTableName, type AnyRecord } from '#core/shared/records.ts';
import { people } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { customTypes } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { plainAddress } from '../shared/account-query.ts';
import { _cAddrs, type IndexedMail } from '../shared/inbox-lists.ts';
import { directionOf, timeOf, type AnyMail, type MailTable } from '../shared/message.ts';
import { _ownMailIdentity } from '../shared/own-mail.ts';
import { plainSubject } from '../shared/reading/languages.ts';
import type { MailContext } from './filing/context.ts';
import { addressesOn, companyOf, isColleagues, isListed, recipientsOf } from './mail-index/describe.ts';
import { indexKeeper } from './mail-index/keeper.ts';
import { mailTables, newestFirst } from './mail-index/mail-index.ts';
import { eachMail, readInSteps, type SourceMail } from './mail-index/sources.ts';
import { bareMessageId } from './sync/stored-mail.ts';

// Which mail a record's page counts as its own.

export interface RecordScope {
  type: string;
  accId: string;
  /** Mail is filed under accounts, never under a person or a deal. */
  isAccount: boolean;
  contacts: Contact[];
  idSet: ReadonlySet<string>;
  emailSet: ReadonlySet<string>;
  /** For an event: what was sent for it. Of its people's mail only what answers that is the event's. */
  eventSends?: AnyMail[];
}
export type ScopedMail = Pick<IndexedMail, 'tbl' | 'id' | 'at'>;

const noAccounts = new Set(['contact', 'lead', 'opportunity']);

function isEvent({ use }: App, type: string): boolean {
  return type === 'event' || type === 'marketing_event' || Boolean(use(customTypes).all().get(type)?.capabilities?.includes('event'));
}

export async function scopeOf(app: App, type: string, id: string): Promise<RecordScope> {
  const { store } = app;
  const record = ((isTableName(type) && store.get(type, id)) || { id }) as AnyRecord;
  const contacts = await app.use(people).around(type, record);
  const eventSends = isEvent(app, type) ? await store.find('email_send', { eventId: id }) : undefined;
  const addresses = [
    ...[firstText(record, 'email', 'contactEmail'), firstText(record, 'altEmail')].map(plainAddress),
    ...contacts.flatMap(_cAddrs),
    ...(eventSends ?? []).flatMap(recipientsOf),
  ];
  // The user may be on file as a contact too, and is on every mail.
  const own = _ownMailIdentity(app.loadConfig()).emails;
  return {
    type,
    accId: id,
    isAccount: !noAccounts.has(type),
    contacts,
    idSet: new Set(contacts.map((contact) => contact.id)),
    emailSet: new Set(addresses.filter((address) => address && !own.includes(address))),
    ...(eventSends && { eventSends }),
  };
}

type Candidate = SourceMail & { tbl: MailTable };

/** All mail with those whom some mails went to, whoever they are. */
export function scopeOfRecipients(app: App, sends: readonly AnyMail[]): RecordScope {
  const own = _ownMailIdentity(app.loadConfig()).emails;
  const emailSet = new Set(sends.flatMap(recipientsOf).filter((address) => !own.includes(address)));
  return { type: 'contact', accId: '', isAccount: false, contacts: [], idSet: new Set(), emailSet };
}

/** The test of a page that has no index to ask. Without a context, for a person, a mail's company is not worked out. */
function scopeTest({ accId, idSet, emailSet }: RecordScope, context: MailContext | undefined): (mail: Candidate) => boolean {
  const domains = [...new Set([...emailSet].map((address) => address.slice(address.lastIndexOf('@'))))];
  /** Header lines are dear to take apart, so only those are that name one of the record's domains. */
  function carriesAddress(mail: Candidate): boolean {
    const { from, fromAddr, addr, contactEmail, email, to, cc, bcc } = mail;
    const lines = [from, fromAddr, addr, contactEmail, email, to, cc, bcc].join(' ').toLowerCase();
    return domains.some((domain) => lines.includes(domain)) && addressesOn(mail).some((address) => emailSet.has(address));
  }
  return function _scopeHit(mail) {
    if (idSet.has(mail.contactId ?? '') || carriesAddress(mail)) return true;
    return context !== undefined && companyOf(mail, directionOf(mail, mail.tbl), context) === accId;
  };
}

interface InScope {
  listed: (ScopedMail & Pick<IndexedMail, 'msgid'>)[];
  colleagues: InScope['listed'];
}

async function walkFor(app: App, scope: RecordScope): Promise<InScope> {
  const keeper = app.use(indexKeeper);
  const _scopeHit = scopeTest(scope, scope.isAccount ? await keeper.context() : undefined);
  const candidates: Candidate[] = [];
  const found: InScope = { listed: [], colleagues: [] };
  for (const tbl of mailTables) {
    await eachMail(app.store, tbl, (row) => {
      const mail = Object.assign(row, { tbl });
      candidates.push(mail);
      const place = isListed(mail, tbl) ? found.listed : isColleagues(mail, tbl) && found.colleagues;
      if (place && _scopeHit(mail)) place.push({ tbl, id: mail.id, at: timeOf(mail), msgid: mail.messageId ?? '' });
    });
  }
  keeper._mxShadowAccount(scope.type, { acct: scope.accId, contacts: scope.idSet, addrs: scope.emailSet }, candidates, _scopeHit);
  return found;
}

/** The index tells only that no list shows a colleague's mail. */
async function indexed({ store }: App, mails: readonly IndexedMail[]): Promise<InScope> {
  const unlisted = mails.filter(({ tbl, dir, bok, gone }) => tbl === 'email_send' && dir === 'out' && !bok && !gone);
  const ids = unlisted.map(({ id }) => id);
  const senders = await readInSteps(ids, (some) => store.findLiteIds('email_send', ['syncedFromInstall'], some));
  const theirs = new Set(senders.flatMap(({ id, syncedFromInstall }) => (syncedFromInstall ? id : [])));
  return { listed: mails.filter(({ bok }) => bok), colleagues: unlisted.filter(({ id }) => theirs.has(id)) };
}

/** What went out or came in, the user's own sends and what they got a copy of once; the newest first. */
export async function mailInScope(app: App, scope: RecordScope): Promise<ScopedMail[]> {
  const readSet = await app.use(indexKeeper)._mxReadSet(scope.isAccount ? scope.accId : '', scope.emailSet, scope.idSet);
  const { listed, colleagues } = await (readSet ? indexed(app, readSet.mails) : walkFor(app, scope));
  const known = new Set(listed.flatMap(({ msgid }) => bareMessageId(msgid) || []));
  return sortInSteps<ScopedMail>([...listed, ...colleagues.filter(({ msgid }) => !known.has(bareMessageId(msgid)))], newestFirst);
}

const subjectOf = ({ subject = '' }: AnyMail): string => plainSubject(subject).toLowerCase();

/** Whether a mail is one of some sends, as the mailbox may hold it again, or answers one. */
export function conversationTest(sends: readonly AnyMail[]): (mail: AnyMail) => boolean {
  const messageIds = new Set(sends.flatMap(({ messageId = '' }) => bareMessageId(messageId) || []));
  return function isOfThese({ messageId, references, inReplyTo }) {
    const named = `${messageId ?? ''} ${references ?? ''} ${inReplyTo ?? ''}`.split(/\s+/).map(bareMessageId);
    return named.some((id) => messageIds.has(id));
  };
}

/** A mail is an event's when it was sent for it, answers what was, or has the subject of that. */
export function eventTest(eventId: string, sends: readonly AnyMail[]): (mail: AnyMail) => boolean {
  const isOfThese = conversationTest(sends);
  const subjects = new Set(sends.flatMap((send) => subjectOf(send) || []));
  return function _evRelevant(mail) {
    return [mail.eventId, mail.companyId].includes(eventId) || isOfThese(mail) || subjects.has(subjectOf(mail));
  };
}
