import type { App } from '#core/server/app.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Config } from '#core/shared/config.ts';
import { plainAddress } from '../../shared/account-query.ts';
import { _modeTagOf } from '../../shared/mailbox-side.ts';
import { timeOf, wasSent, type AnyMail, type Email, type StoredFile } from '../../shared/message.ts';
import { _zvAttMetaOf } from '../../shared/slim-files.ts';
import { _ownMailIdentity } from '../../shared/own-mail.ts';
import { ownWordsOf } from '../../shared/reading/segments.ts';
import type { SyncAnswer } from '../../shared/sync.ts';
import { mailFiles, mailFiling } from '../door.ts';
import { contactAt, isNoStranger, isOwnSide, type MailContext } from '../filing/context.ts';
import { tellFeatures } from '../hooks.ts';
import { aboutFor } from '../filing/partner-domain.ts';
import { _mailResolveCompany } from '../filing/resolve.ts';
import { messageIdForms } from '../mail-index/sources.ts';
import type { ParsedMessage } from '../mime/parse-message.ts';
import { _mailFolderRules, _mailRouteRules } from './filing-rules.ts';
import { senderAccounts } from './new-account.ts';
import { bareMessageId, contentOf, storedMail, type Arrival } from './stored-mail.ts';

export type Taken = 'added' | 'filled' | 'known' | 'skipped';

/** Stores what the mailboxes give during one sync, each message once, and counts it. */
export interface Intake {
  /**
   * `folder` is the inbox folder that mirrors the one it came from. Where only the mail of contacts is taken and the sender is
   * none, the message is left out and their address is the answer.
   */
  take(arrival: Arrival, folder?: string): Promise<string | undefined>;
  counts: Pick<SyncAnswer, 'added' | 'filled' | 'skipped' | 'bounces' | 'inbox' | 'sent'> & { known: number };
}

const asSync = { actor: 'sync' };
/** A long conversation names all that was said in it. */
const mostReferences = 20;

export function makeIntake(app: App, config: Config): Intake {
  const { store } = app;
  const routeRules = _mailRouteRules(store);
  const folderRules = _mailFolderRules(store);
  const own = new Set(_ownMailIdentity(config).emails);
  const muteSet = new Set(config.mutedSenders?.map(({ email }) => email));
  const counts: Intake['counts'] = {
    added: 0,
    filled: 0,
    known: 0,
    skipped: 0,
    bounces: 0,
    inbox: { ok: true, count: 0, inIds: [] },
    sent: { ok: true, count: 0 },
  };
  const noted = new Set(config.mailboxesRead);
  /** Its mail shows on its side also once it is connected no more. */
  async function note(account: string): Promise<void> {
    if (noted.has(account)) return;
    noted.add(account);
    await app.saveConfig(({ mailboxesRead = [] }) => ({ mailboxesRead: [...new Set([...mailboxesRead, account])] }));
  }
  // Read when the first message comes: most syncs bring none.
  let ids: Promise<LargeMap<string>> | undefined;

  const unheard = openUnheard(store);
  const accountOfSender = senderAccounts(store, config.inboxAutoProvision === true);

  /** Some firms' programs mark as bulk whatever their people send. */
  async function answersUser({ inReplyTo = '' }: Email): Promise<boolean> {
    const messageId = inReplyTo.trim();
    if (!messageId) return false;
    return (await store.find('email_send', { messageId })).length > 0 || (await store.find('email', { messageId })).some(wasSent);
  }

  /** The earlier mails of a conversation that a new one goes on with; the latest first. */
  async function mailsBefore({ inReplyTo = '', references = '' }: Email): Promise<AnyMail[]> {
    const messageId = `${references} ${inReplyTo}`
      .split(/[\s,]+/)
      .slice(-mostReferences)
      .flatMap(messageIdForms);
    if (!messageId.length) return [];
    const found: AnyMail[][] = await Promise.all([store.findAny('email', { messageId }), store.findAny('email_send', { messageId })]);
    return found.flat().toSorted((a, b) => timeOf(b).localeCompare(timeOf(a)));
  }

  /** Whose mail it is: what its conversation was filed under by hand, what it names, whom it came from, or what was filed before. */
  async function filedUnder(
    mail: Email,
    group: string,
    context: MailContext,
  ): Promise<Pick<Email, 'companyId' | 'companyPinned' | 'contactId'>> {
    const { addr = '', dir } = mail;
    const before = await mailsBefore(mail);
    const there = before.find(({ companyId = '' }) => context.maps.byId.has(companyId))?.companyId;
    const isPinned = before.some((one) => one.companyPinned && one.companyId === there);
    // Who is on no record stays with the conversation; what a colleague adds to it may be meant for the user alone.
    const companyId =
      (isPinned && there) ||
      aboutFor(mail, context) ||
      _mailResolveCompany(mail, dir ?? 'in', context) ||
      (!group && !isOwnSide(addr, context) && there) ||
      (dir === 'in' && !group && (await accountOfSender(mail, context)));
    // The user may have said whose an address is that no record has.
    const contactId = contactAt(addr, context)?.id ?? before.find((one) => one.contactId && one.addr === mail.addr)?.contactId;
    return { ...(companyId && { companyId }), ...(isPinned && { companyPinned: true }), ...(contactId && { contactId }) };
  }

  async function add(given: Email, mailboxFolder = ''): Promise<Taken> {
    const { mailClass, listUnsub: _wayOut, ...asPersons } = given;
    const isReceived = given.dir === 'in';
    const mail = isReceived && mailClass === 'bulk' && (await answersUser(given)) ? asPersons : given;
    const { addr = '' } = mail;
    // Taken for each mail: an account that was made for the one before has to be known.
    const context = await app.use(mailFiling)._mailCtxCached(config);
    const isReport = mail.dsnText || /^(?:mailer-daemon|postmaster)@/.test(addr);
    if (isReceived && config.inboxContactsOnly && !isReport && !isNoStranger(addr, context)) return 'skipped';
    const group = isReceived ? routeRules(addr) : '';
    const folder = (isReceived && folderRules(addr)) || mailboxFolder;
    const filed = await filedUnder(mail, group, context);
    await store.put(
      'email',
      {
        ...mail,
        ...(isReceived && muteSet.has(addr) && { inboxHidden: true, mutedAt: new Date(app.now()).toISOString() }),
        ...(folder && { inboxFolder: folder }),
        ...(group && { inboxGroup: group }),
        ...filed,
        ...(filed.contactId && { contactEmail: addr }),
      },
      asSync,
    );
    return 'added';
  }

  function count(taken: Taken, { id, dir }: Email): void {
    counts[taken] += 1;
    if (taken !== 'added') return;
    counts[dir === 'in' ? 'inbox' : 'sent'].count += 1;
    if (dir === 'in') counts.inbox.inIds.push(id);
  }
  return {
    counts,
    async take(arrival, folder) {
      ids ??= idsByMessageId(app);
      await note(plainAddress(arrival.account));
      const mail = storedMail(arrival, own);
      mail.id = (await ids).get(bareMessageId(mail.messageId ?? '')) ?? mail.id;
      const stored = store.get('email', mail.id);
      const isNews = mail.dir === 'in' && (!stored || unheard.has(mail.id));
      if (isNews) unheard.note(mail.id);
      const taken = stored ? await refresh(app, stored, mail, arrival, folder) : await add(mail, folder);
      if (taken === 'added' && mail.dir === 'out') await dropSavedCopy(app, mail);
      count(taken, mail);
      if (taken !== 'skipped') await keepLarge(app, mail.id, arrival.message);
      const received = isNews && taken !== 'skipped' && store.get('email', mail.id);
      if (received) await tellFeatures(app, (hooks) => hooks.onInbound?.(received, app));
      if (isNews) unheard.heard(mail.id);
      if (received && store.findLiteIds('email', ['isBounce'], [mail.id])[0]?.isBounce) counts.bounces += 1;
      return taken === 'skipped' && !stored ? mail.addr : undefined;
    },
  };
}

interface Unheard {
  note(id: string): void;
  has(id: string): boolean;
  heard(id: string): void;
}
/**
 * The mail that the features have not heard of yet. Where the app ends, or the line breaks as its files come, it is stored by then:
 * taken again, it still stops the follow-ups to whoever has answered.
 */
function openUnheard({ rawExec, rawRun, rawAll }: App['store']): Unheard {
  rawExec('CREATE TABLE IF NOT EXISTS _mail_unheard (id TEXT PRIMARY KEY) WITHOUT ROWID');
  return {
    note: (id) => void rawRun('INSERT OR IGNORE INTO _mail_unheard VALUES (?)', [id]),
    has: (id) => rawAll('SELECT 1 FROM _mail_unheard WHERE id = ?', [id]).length > 0,
    heard: (id) => void rawRun('DELETE FROM _mail_unheard WHERE id = ?', [id]),
  };
}

/** Which of the places of one message its record follows. */
interface Moved {
  isMoved: boolean;
  /** The copy of the other direction tells more. */
  isTurned: boolean;
  isSentToo: boolean;
}

function movedTo({ loadConfig }: App, stored: Email, mail: Email, handle: Arrival['handle'], folder: string): Moved {
  const isSameAccount = stored.accountEmail === mail.accountEmail;
  const [sideNow, sideThere] = [stored.accountEmail, mail.accountEmail].map((one) => _modeTagOf(one ?? '', loadConfig().modeAccounts));
  // What came to a private mailbox and to one for work is listed at work.
  const isWorkToo = stored.dir === 'in' && mail.dir === 'in' && sideNow === 'life' && sideThere === 'work';
  // Who writes to themselves finds the mail in the inbox, whichever of its two copies was read first.
  const isReceivedToo = stored.dir === 'out' && mail.dir === 'in' && isSameAccount && stored.addr === mail.accountEmail;
  // The copy in the inbox doesn't name who else got it unseen.
  const isSentToo = stored.dir === 'in' && mail.dir === 'out' && Boolean(mail.bcc) && isSameAccount;
  // On Gmail a mail with a label lies in the inbox and in the label's folder. What is done to it in the inbox counts.
  const isLabelled = folder !== '' && stored.imapMailbox === 'INBOX' && !stored.inboxArchived;
  const isElsewhere = Object.entries(handle).some(([key, value]) => stored[key as keyof Email] !== value);
  const isMoved = isReceivedToo || isSentToo || isWorkToo || (isOwnCopy(stored, mail) && !isLabelled && isElsewhere);
  return { isMoved, isTurned: isReceivedToo || isSentToo, isSentToo };
}

const isOwnCopy = (stored: Email, mail: Email): boolean =>
  !stored.accountEmail || (stored.accountEmail === mail.accountEmail && (stored.dir ?? 'in') === mail.dir);

/** A message that is stored already gets the text it lacks, and where its mailbox keeps it now. */
async function refresh(app: App, stored: Email, mail: Email, { message, handle }: Arrival, folder: string = ''): Promise<Taken> {
  if (stored.erased) return 'skipped';
  const isFilled = !stored.body && !stored.html && Boolean(mail.body || mail.html);
  const { isMoved, isTurned, isSentToo } = movedTo(app, stored, mail, handle, folder);
  // Another mail program put it back, or into another folder. Where the mailbox numbered its messages anew, nothing was moved.
  const isOther = stored.imapMailbox !== handle.imapMailbox || stored.imapValidity === handle.imapValidity;
  const isPutHere = isOwnCopy(stored, mail) && isMoved && isOther;
  const change = {
    ...(isFilled && contentOf(message)),
    ...(isMoved && { ...handle, accountEmail: mail.accountEmail }),
    ...(isPutHere && stored.inboxArchived && { inboxArchived: false, inboxFolder: stored.inboxFolder || folder }),
    ...(isTurned && { dir: mail.dir, inboxUnread: mail.inboxUnread }),
    ...(isSentToo && { addr: mail.addr, bcc: mail.bcc }),
  };
  if (isFilled || isMoved) await app.store.patch('email', stored.id, change as Partial<Email>, asSync);
  return isFilled ? 'filled' : 'known';
}

const notedEveryMs = 1000;

/** Fetches what lies beside the record, one file at a time; what a broken connection left out comes with the next sync. */
export async function keepLarge({ store, use }: App, id: string, { large }: ParsedMessage): Promise<void> {
  const filesNow = (): StoredFile[] => store.get('email', id)?.attachments ?? [];
  /** The sizes of those that are here and not noted yet: a letter may have thousands, and each note writes all of them. */
  const arrived = new Map<number, number>();
  let [files, notedAt] = [filesNow(), performance.now()];

  async function note(): Promise<void> {
    files = filesNow();
    notedAt = performance.now();
    if (!arrived.size) return;
    files = files.map((file, at) => (arrived.has(at) ? { ...file, size: arrived.get(at)!, hasFile: true, cleared: false } : file));
    arrived.clear();
    await store.patch('email', id, { attachments: files, attMeta: _zvAttMetaOf(files) ?? [] }, asSync);
  }

  try {
    for (const { index, read } of large) {
      const file = files[index];
      const content = file?.hasFile || file?.removed ? undefined : await read();
      if (content) arrived.set(index, await use(mailFiles).keep(id, index, content));
      if (performance.now() - notedAt > notedEveryMs) await note();
    }
  } finally {
    await note();
  }
}

const inOneLine = (text: string): string => text.replace(/\s+/g, ' ').trim();

/**
 * A reply that was saved as a file stands on its thread already. The mail program that sends it gives the message a name of
 * its own, so its copy from the mailbox takes the place of that one.
 */
async function dropSavedCopy({ store }: App, { addr = '', subject, body = '' }: Email): Promise<void> {
  const saved = await store.find('email', { addr, source: 'eml-export' });
  const words = saved.length ? inOneLine(ownWordsOf(body)) : '';
  for (const { id, accountEmail, ...one } of saved) {
    const isCopy = !accountEmail && one.subject === subject && one.body && words.includes(inOneLine(one.body));
    if (isCopy) await store.remove('email', id, asSync);
  }
}

/** Mails stored under another id, as older books and imports have them. */
async function idsByMessageId({ store }: App): Promise<LargeMap<string>> {
  const ids = new LargeMap<string>();
  await eachInSteps(await store.findLiteSoon('email', ['messageId']), ({ id, messageId }) => {
    const bare = bareMessageId(String(messageId ?? ''));
    if (bare && !/^em_[0-9a-f]{32}$/.test(id)) ids.set(bare, id);
  });
  return ids;
}
