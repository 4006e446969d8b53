/** The received mails that wait for the user's answer, as lists show them. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { keptByKey } from '#core/server/perf/table-watch.ts';
import { accountWith } from '#book/companies/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex, type Addresses } from '#book/search/server/door.ts';
import { wall } from '#mail/filing/server/door.ts';
import { threading, type Groupable } from '#mail/inbox/shared/turns/threads.ts';
import { mailReading } from '#mail/mailbox/server/door.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { timeOf, wasSettled, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { noAnswerMail, nobodyAnswers } from '#mail/mailbox/shared/no-answer.ts';
import { calendarInvitation, replyPrefix } from '#mail/mailbox/shared/reading/languages.ts';
import { beginningOf } from '#mail/mailbox/shared/reading/segments.ts';
import { makeDraftFor } from '#mail/mailbox/shared/triage-drafts.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { calendarAnswer, intentOf, type Intent, ownWords } from '#outreach/tracking/shared/intent.ts';
import type { ReplyWaiting } from '../../shared/reply-triage.ts';
import { waitingStatuses } from '../../shared/send-draft.ts';
import type { Senders } from '../door.ts';
import { unanswered } from './unanswered.ts';

/** Who has an address: the first of those on record, if any, and how many share it. */
export interface Writer {
  type?: 'contact' | 'lead';
  record?: Contact | Lead;
  shared: number;
}

export function writerAt({ store }: App, names: Addresses, address: string): Writer {
  const known = names.withAddress(address).flatMap(({ type, id }) => {
    if (type === 'company') return [];
    const record = store.get(type, id);
    return record ? { type, record } : [];
  });
  return { ...known[0], shared: known.length };
}

function asksForAnAnswer(mail: AnyMail): boolean {
  const { subject = '', isBounce, asksKind = '' } = mail;
  const isCalendar = calendarAnswer.test(subject) || calendarInvitation.test(subject);
  return !isBounce && !isCalendar && !noAnswerMail(mail) && !['fyi', 'thanks', 'calendar'].includes(asksKind);
}

interface Said {
  words: string;
  intent: Intent;
}
/** What the writer says, and what they want with it. The first mail after a start has the patterns of each step compiled, hence the pauses. */
async function whatIsSaid({ use }: App, mail: AnyMail): Promise<Said> {
  const all = use(mailReading).wordsOf(mail);
  await pause();
  const own = ownWords(all, mail.from);
  await pause();
  return { words: own || beginningOf(all, mail.from), intent: intentOf(mail.subject ?? '', own) };
}

function shown({ store }: App, mail: AnyMail, { addr, acct }: IndexedMail, writer: Writer, said: Said): Omit<ReplyWaiting, 'draftId'> {
  const { id, subject = '', fromName, asks = null, asksKind = '' } = mail;
  const { type, record, shared } = writer;
  const account = record ? '' : accountWith(store, acct)?.name;
  const { cat, label, color, suggestion } = said.intent;
  return {
    id,
    from: addr,
    name: (type && record && displayName(type, record)) || fromName || addr,
    company: record?.company || (shared > 1 ? `${shared} people share this address` : account || ''),
    type: type ?? '',
    entId: record?.id ?? '',
    shared,
    subject,
    snippet: said.words.replace(/\s+/g, ' ').slice(0, 220),
    date: timeOf(mail),
    category: cat,
    categoryLabel: label,
    categoryColor: color,
    suggestion,
    asks,
    asksKind,
  };
}

function inItsThread(mail: AnyMail, addr: string): Groupable {
  const { id, subject, from, messageId, inReplyTo, references } = mail;
  return { id, subject, from, addr, messageId, inReplyTo, references, dir: 'in', at: timeOf(mail) };
}

/** What each person wrote last in each conversation, by id: with it the user answers all that came before. */
async function lastWords(mails: readonly Groupable[]): Promise<Set<string>> {
  const { all, join, threads } = threading(mails);
  await eachInSteps(all.entries(), ([at, mail]) => join(mail, at));
  return new Set(threads().flatMap(({ msgs }) => [...new Map(msgs.map(({ addr, id }) => [addr, id])).values()]));
}

/** With `senders`, only the replies from these people are read at all. */
export async function repliesWaiting(app: App, mode?: string, senders?: Senders): Promise<ReplyWaiting[]> {
  const isMeant = ({ addr, acct }: IndexedMail): boolean =>
    !senders || senders.addresses.has(addr) || (acct !== '' && acct === senders.companyId);
  const wanted = (await unanswered(app)).filter(isMeant);
  if (!wanted.length) return [];
  const now = new Date(app.now()).toISOString();
  const names = await app.use(addressIndex)();
  const showsMail = await app.use(wall).mailOf(mode ?? '');
  const draftFor = makeDraftFor(await app.store.findAny('email_send', { status: waitingStatuses }));
  const found: ReplyWaiting[] = [];
  const heardFrom = new Set<string>();
  /** What asks for an answer, and what the user has dealt with. */
  const asking: Groupable[] = [];
  for (const indexed of wanted) {
    await pause();
    const { tbl, id, addr, acct } = indexed;
    const [mail]: AnyMail[] = app.store.findLeanIds(tbl, [id]);
    if (!mail) continue;
    if (wasSettled(mail) || (mail.snoozedUntil ?? '') > now) {
      asking.push(inItsThread(mail, addr));
      continue;
    }
    const writer = writerAt(app, names, addr);
    // The first mail of a company is no reply, and whoever wrote it is on no record yet.
    const isFirst = acct !== '' && !nobodyAnswers(mail);
    const isReply = writer.record || isFirst || replyPrefix.test(mail.subject ?? '');
    if (!isReply || !asksForAnAnswer(mail) || _doNotContact(writer.record) || !showsMail(mail, 'in')) continue;
    const said = await whatIsSaid(app, mail);
    if (said.intent.cat === 'ooo') {
      // Who has written since is back.
      if (heardFrom.has(addr)) continue;
    } else {
      // Of what programs send, only an absence is worth knowing; but behind the notice of a booking a person waits.
      if (mail.mailClass !== 'event' && nobodyAnswers(mail)) continue;
      // An absence answers nothing that was asked before.
      asking.push(inItsThread(mail, addr));
    }
    heardFrom.add(addr);
    found.push({ ...shown(app, mail, indexed, writer, said), draftId: draftFor(id, addr) });
  }
  const last = await lastWords(asking);
  return found.filter(({ id, category }) => category === 'ooo' || last.has(id));
}

/** All replies that wait, of a side; an empty text stands for both. */
export const repliesBySide: Service<(side: string) => Promise<ReplyWaiting[]>> = service('replies of a side');

const minute = 60_000;

/** Read again once a table that tells of them was written, and each minute: what was put off comes back by itself. */
export function makeRepliesBySide(app: App): (side: string) => Promise<ReplyWaiting[]> {
  const { store, use, now } = app;
  const tables = ['email', 'email_send', 'contact', 'lead', 'company'] as const;
  const version = (): string =>
    [Math.floor(now() / minute), use(wall).version(), app.config.version(), ...tables.map((table) => store.tableVersion(table))].join('.');
  return keptByKey(app, 'replies that wait', version, (side) => repliesWaiting(app, side || undefined));
}
