/** The received mails of the last weeks that nobody has answered. */
import type { App } from '#core/server/app.ts';
import { eachInSteps, filterInSteps } from '#core/server/pause.ts';
import { bare } from '#mail/inbox/shared/turns/threads.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { wentByItself } from '#mail/mailbox/shared/message.ts';
import { _ownMailIdentity, isOfOwnFirm } from '#mail/mailbox/shared/own-mail.ts';
import { _addrsOf } from '../day/engagement.ts';

const windowMs = 21 * 86_400_000;

/** What was found in a list of mails: the index gives out another one once a mail has changed. */
const openIn = new WeakMap<readonly IndexedMail[], Promise<IndexedMail[]>>();

/** The customers' mails that nobody has answered, and to whose sender the user has not written since; the newest first. */
export async function unanswered(app: App): Promise<IndexedMail[]> {
  const mails = await app.use(mailIndex).mails();
  const since = new Date(app.now() - windowMs).toISOString();
  const found = openIn.get(mails) ?? openAmong(app, mails, since);
  openIn.set(mails, found);
  found.catch(() => openIn.delete(mails));
  return (await found).filter(({ at }) => at >= since);
}

/** Whom a mail went to: the index knows the first address alone. */
function reachedBy({ store }: App, { tbl, id, addr }: IndexedMail): string[] {
  const [row] = store.findLiteIds(tbl, ['to', 'cc'], [id]);
  return _addrsOf({ addr, to: [row?.to, row?.cc].flat().join(',') });
}

/** What a colleague sent, as their install told of it. */
const isColleagues = ({ store }: App, { tbl, id }: IndexedMail): boolean =>
  tbl === 'email_send' && store.findLiteIds(tbl, ['syncedFromInstall'], [id]).some((row) => row.syncedFromInstall);

const asConversation = ({ root, irt, msgid }: IndexedMail, address: string): string => `${bare(root || irt || msgid)} ${address}`;
const asAnswered = (messageId: string): string => `answers ${bare(messageId)}`;

async function openAmong(app: App, mails: readonly IndexedMail[], since: string): Promise<IndexedMail[]> {
  const own = _ownMailIdentity(app.loadConfig());
  const received: IndexedMail[] = [];
  /** What the user sent to each address, and what answers each mail, for an answer may go to another address; the newest first. */
  const sent = new Map<string, IndexedMail[]>();
  /** Whom a colleague has answered in which conversation, with a copy to the user or as their install told. */
  const helped = new Set<string>();
  await eachInSteps(mails, (mail) => {
    if (mail.at < since) return false;
    const isOut = mail.dir === 'out';
    if (isOut && mail.bok) {
      const keys = [...reachedBy(app, mail), ...(mail.irt ? [asAnswered(mail.irt)] : [])];
      for (const key of keys) if (!sent.get(key)?.push(mail)) sent.set(key, [mail]);
    } else if (isOut || isOfOwnFirm(own, mail.addr)) {
      const isAnswer = mail.irt && (!isOut || isColleagues(app, mail));
      if (isAnswer) for (const address of reachedBy(app, mail)) helped.add(asConversation(mail, address));
    } else if (!mail.gone && mail.addr && !helped.has(asConversation(mail, mail.addr))) received.push(mail);
    return true;
  });
  const lastWritten = new Map<string, string>();
  /** When the user last wrote there themselves: what went by itself answers nobody. */
  function lastWrote(key: string): string {
    const isOwn = ({ tbl, id }: IndexedMail): boolean => !app.store.findLiteIds(tbl, ['sequenceId', 'isNotice'], [id]).some(wentByItself);
    const at = lastWritten.get(key) ?? sent.get(key)?.find(isOwn)?.at ?? '';
    lastWritten.set(key, at);
    return at;
  }
  return filterInSteps(received, ({ addr, at, msgid }) => lastWrote(addr) <= at && !lastWrote(asAnswered(msgid)));
}
