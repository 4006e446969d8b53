/** The received mails that wait for an answer. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, service, type Answered, type Service } from '#core/server/feature.ts';
import { askSelf } from '#core/server/own-route.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { keptByKey } from '#core/server/perf/table-watch.ts';
import { refuse, Refusal, type Reply } from '#core/server/reply.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { newId } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { updateStatus } from '#book/contacts/shared/contact-routes.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex, type Addresses } from '#book/search/server/door.ts';
import { draftEmail } from '#mail/composer/shared/routes.ts';
import { wall } from '#mail/filing/server/door.ts';
import { answeringSubject, bare, threading, type Groupable } from '#mail/inbox/shared/turns/threads.ts';
import { mailIndex, mailReading } from '#mail/mailbox/server/door.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { otherAddress, timeOf, wasSettled, wentByItself, type AnyMail, type MailTable } from '#mail/mailbox/shared/message.ts';
import { noAnswerMail, nobodyAnswers } from '#mail/mailbox/shared/no-answer.ts';
import { _ownMailIdentity, isOfOwnFirm } from '#mail/mailbox/shared/own-mail.ts';
import { calendarInvitation, replyPrefix } from '#mail/mailbox/shared/reading/languages.ts';
import { beginningOf } from '#mail/mailbox/shared/reading/segments.ts';
import { holdsTags } from '#mail/mailbox/shared/signature.ts';
import { answering, makeDraftFor } from '#mail/mailbox/shared/triage-drafts.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { calendarAnswer, intentOf, type Intent, ownWords } from '#outreach/tracking/shared/intent.ts';
import { draftReply, replyTriage, settleReplies, type ReplyWaiting } from '../shared/reply-triage.ts';
import { waitingStatuses } from '../shared/send-draft.ts';
import { draftAnswering } from './drafts/waiting.ts';
import { _addrsOf } from './day/engagement.ts';
import type { Senders } from './door.ts';
import { writeOnce } from './drafts/once.ts';
import { guided } from './drafts/write.ts';

const windowMs = 21 * 86_400_000;

/** What was found in a list of mails: the index gives out another one once a mail has changed. */
const openIn = new WeakMap<readonly IndexedMail[], Promise<IndexedMail[]>>();

/** The customers' mails of the last weeks that nobody has answered, and to whose sender the user has not written since; the newest first. */
async function unanswered(app: App): Promise<IndexedMail[]> {
  const mails = await app.use(mailIndex).mails();
  const since = new Date(app.now() - windowMs).toISOString();
  const found = openIn.get(mails) ?? openAmong(app, mails, since);
  openIn.set(mails, found);
  found.catch(() => openIn.delete(mails));
  return (await found).filter(({ at }) => at >= since);
}

async function openAmong({ store, loadConfig }: App, mails: readonly IndexedMail[], since: string): Promise<IndexedMail[]> {
  const own = _ownMailIdentity(loadConfig());
  const received: { mail: IndexedMail; later: number }[] = [];
  /** The index knows the first address of a mail alone. */
  function reachedBy({ tbl, id, addr }: IndexedMail): string[] {
    const [row] = store.findLiteIds(tbl, ['to', 'cc'], [id]);
    return _addrsOf({ addr, to: [row?.to, row?.cc].flat().join(',') });
  }
  /** What went to each address, the newest first. */
  const sent = new Map<string, IndexedMail[]>();
  /** What answers each mail, by its Message-ID: an answer may go to another address than the sender's. */
  const answers = new Map<string, IndexedMail[]>();
  /** Whom a colleague answered in which conversation, with a copy to the user or as their install told. */
  const helped = new Set<string>();
  const isColleagues = ({ tbl, id }: IndexedMail): boolean =>
    tbl === 'email_send' && store.findLiteIds(tbl, ['syncedFromInstall'], [id]).some((row) => row.syncedFromInstall);
  const within = ({ root, irt, msgid }: IndexedMail, address: string): string => `${bare(root || irt || msgid)} ${address}`;
  await eachInSteps(mails, (mail) => {
    if (mail.at < since) return false;
    if (mail.dir === 'out' && mail.bok) {
      const answered = bare(mail.irt);
      if (answered && !answers.get(answered)?.push(mail)) answers.set(answered, [mail]);
      for (const address of reachedBy(mail)) if (!sent.get(address)?.push(mail)) sent.set(address, [mail]);
    } else if (mail.dir === 'out' || isOfOwnFirm(own, mail.addr)) {
      if (mail.irt && (mail.dir === 'in' || isColleagues(mail))) for (const address of reachedBy(mail)) helped.add(within(mail, address));
    } else if (!mail.gone && mail.addr && !helped.has(within(mail, mail.addr)))
      received.push({ mail, later: sent.get(mail.addr)?.length ?? 0 });
    return true;
  });
  const isOwn = ({ tbl, id }: IndexedMail): boolean => !store.findLiteIds(tbl, ['sequenceId', 'isNotice'], [id]).some(wentByItself);
  /** How many mails went to each address by themselves since the user last wrote there. */
  const unasked = new Map<string, number>();
  function unaskedTo(address: string): number {
    const known = unasked.get(address);
    if (known !== undefined) return known;
    const all = sent.get(address) ?? [];
    const last = all.findIndex(isOwn);
    const count = last < 0 ? all.length : last;
    unasked.set(address, count);
    return count;
  }
  const found: IndexedMail[] = [];
  await eachInSteps(received, ({ mail, later }) => {
    const isAnswered = later > unaskedTo(mail.addr) || answers.get(bare(mail.msgid))?.some(isOwn);
    if (!isAnswered) found.push(mail);
  });
  return found;
}

function asksForAnAnswer(mail: AnyMail, now: string): boolean {
  const { subject = '', isBounce, snoozedUntil = '', asksKind = '' } = mail;
  const isCalendar = calendarAnswer.test(subject) || calendarInvitation.test(subject);
  const isOver = isBounce || wasSettled(mail);
  return !isOver && snoozedUntil <= now && !noAnswerMail(mail) && !isCalendar && !['fyi', 'thanks', 'calendar'].includes(asksKind);
}

function wordsOf({ use }: App, { bodyText, body, html }: AnyMail): string {
  const written = (bodyText || body || html || '').slice(0, 20_000);
  return holdsTags(written) ? use(mailReading).textOfHtml(written) : written;
}

function writerAt({ store }: App, names: Addresses, address: string) {
  const known = names.withAddress(address).flatMap(({ type, id }) => {
    const record = type === 'company' ? null : store.get(type, id);
    return record ? { type, record } : [];
  });
  return { ...known[0], shared: known.length };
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

type ShownWriter = Pick<ReplyWaiting, 'from' | 'name' | 'company' | 'type' | 'entId' | 'shared'>;
function shownWriter(
  { store }: App,
  { fromName }: AnyMail,
  { addr, acct }: Pick<IndexedMail, 'addr' | 'acct'>,
  { type, record, shared }: ReturnType<typeof writerAt>,
): ShownWriter {
  const account = record ? '' : accountWith(store, acct)?.name;
  return {
    from: addr,
    name: (type && record && displayName(type, record)) || fromName || addr,
    company: record?.company || (shared > 1 ? `${shared} people share this address` : account || ''),
    type: type ?? '',
    entId: record?.id ?? '',
    shared,
  };
}

function shownMail(
  mail: AnyMail,
  said: string,
  { cat, label, color, suggestion }: Intent,
): Omit<ReplyWaiting, keyof ShownWriter | 'draftId'> {
  const { id, subject = '', asks = null, asksKind = '' } = mail;
  return {
    id,
    subject,
    snippet: said.replace(/\s+/g, ' ').slice(0, 220),
    date: timeOf(mail),
    category: cat,
    categoryLabel: label,
    categoryColor: color,
    suggestion,
    asks,
    asksKind,
  };
}

/** With `senders`, only the replies from these people are read at all. */
export async function repliesWaiting(app: App, mode?: string, senders?: Senders): Promise<ReplyWaiting[]> {
  const now = new Date(app.now()).toISOString();
  const isMeant = ({ addr, acct }: IndexedMail): boolean =>
    !senders || senders.addresses.has(addr) || (acct !== '' && acct === senders.companyId);
  const wanted = (await unanswered(app)).filter(isMeant);
  if (!wanted.length) return [];
  const names = await app.use(addressIndex)();
  const showsMail = await app.use(wall).mailOf(mode ?? '');
  const draftFor = makeDraftFor(await app.store.findAny('email_send', { status: waitingStatuses }));
  const found: ReplyWaiting[] = [];
  const heardFrom = new Set<string>();
  /** What asks for an answer, and what the user has dealt with. */
  const asking: Groupable[] = [];
  for (const { tbl, id, addr, acct } of wanted) {
    await pause();
    const [mail]: AnyMail[] = app.store.findLeanIds(tbl, [id]);
    if (!mail) continue;
    if (wasSettled(mail) || (mail.snoozedUntil ?? '') > now) asking.push(inItsThread(mail, addr));
    const writer = writerAt(app, names, addr);
    // The first mail of a company is no reply, and whoever wrote it is on no record yet.
    const isFirst = acct !== '' && !nobodyAnswers(mail);
    const isReply = writer.record || isFirst || replyPrefix.test(mail.subject ?? '');
    if (!isReply || !asksForAnAnswer(mail, now) || _doNotContact(writer.record) || !showsMail(mail, 'in')) continue;
    const words = wordsOf(app, mail);
    // The first mail after a start has the patterns of each of these steps compiled.
    await pause();
    const own = ownWords(words, mail.from);
    await pause();
    const intent = intentOf(mail.subject ?? '', own);
    const isAbsence = intent.cat === 'ooo';
    // Behind the notice of a booking a person waits. Of what else programs send, only an absence is worth knowing.
    if (!isAbsence && mail.mailClass !== 'event' && nobodyAnswers(mail)) continue;
    // Who has written since is back.
    if (isAbsence && heardFrom.has(addr)) continue;
    heardFrom.add(addr);
    // An absence answers nothing that was asked before.
    if (!isAbsence) asking.push(inItsThread(mail, addr));
    found.push({
      ...shownMail(mail, own || beginningOf(words, mail.from), intent),
      ...shownWriter(app, mail, { addr, acct }, writer),
      draftId: draftFor(id, addr),
    });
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

/** What the writer of a mail says in it themselves, as an answer to it needs it. */
export const questionIn = (app: App, mail: AnyMail): string => ownWords(wordsOf(app, mail), mail.from).slice(0, 3000);

/** Gives the draft that answers a mail, and has it written where there is none. */
async function draftFor(app: App, mail: AnyMail): Promise<string> {
  const waiting = await draftAnswering(app, mail.id);
  if (waiting) return waiting.id;
  const to = otherAddress({ ...mail, contactEmail: '' }) || otherAddress(mail);
  const writer = writerAt(app, await app.use(addressIndex)(), to);
  // Of somebody on no record, their company is known.
  const companyId = writer.record
    ? (writer.record.companyId ?? '')
    : ((await unanswered(app)).find(({ id }) => id === mail.id)?.acct ?? '');
  const { type, record } = writer.record ? writer : (accountWith(app.store, companyId) ?? {});
  if (!type || !record) throw new Refusal('Add the sender as a contact first: a reply is written from what is known of them.');
  const { subject = '' } = mail;
  const whose = writer.record ? displayName(type, record) : mail.fromName || to;
  const task = guided(app, `a reply to this email from ${whose}, answering each thing it asks.`);
  const intent = `${task}\nSubject: ${subject}\n${questionIn(app, mail)}`;
  const { body } = await askSelf(app, draftEmail, { entityType: type, entityId: record.id, intent });
  const about = { contactId: type === 'contact' ? record.id : '', contactEmail: to, companyId };
  // The sender may want answers elsewhere.
  const draft = {
    id: newId('Draft-', 5),
    to: firstAddress(mail.replyTo ?? '') || to,
    subject: answeringSubject(subject),
    body,
    ...answering(mail),
    ...about,
  };
  return (await app.store.put('email_send', { ...draft, kind: 'reply', source: 'triage', status: 'generated' })).id;
}

/** Nor does the conversation wait in the inbox, where this can be taken back. */
const settled: Partial<AnyMail> = { triaged: true, noreply: true };

interface Sent {
  action: 'draft' | 'done' | 'snooze' | 'unsubscribe';
  id: string;
  days?: number | undefined;
}
const anyAction: Route<Sent, { ok: true; draftId?: string; until?: string }> = { method: draftReply.method, path: draftReply.path };

export function mailAt({ store }: App, id: string): { table: MailTable; mail: AnyMail } | null {
  const synced = store.get('email', id);
  const own = synced ? null : store.get('email_send', id);
  if (synced) return { table: 'email', mail: synced };
  return own && { table: 'email_send', mail: own };
}

/** Everybody with the sender's address counts as opted out; false where nobody has it. */
async function optOut(app: App, mail: AnyMail): Promise<boolean> {
  const known = (await app.use(addressIndex)()).withAddress(otherAddress({ ...mail, contactEmail: '' }) || otherAddress(mail));
  for (const { type, id } of known) {
    if (type === 'company') continue;
    const isNews = !_doNotContact(app.store.get(type, id));
    if (type === 'contact') await app.api(updateStatus, { contactId: id, email: '', status: 'opt-out' });
    const rec = await app.store.patch(type, id, { unsubscribed: true } as object);
    if (rec && isNews) await app.use(rules)._autoEvalEvent('email.unsubscribed', { type, rec });
  }
  return known.some(({ type }) => type !== 'company');
}

async function act(app: App, { action, id, days = 1 }: Sent): Promise<{ ok: true; draftId?: string; until?: string } | Reply> {
  const found = mailAt(app, id);
  if (!found) return refuse(404, 'That email is not on file any more.');
  const mark = (fields: Partial<AnyMail>): Promise<unknown> => app.store.patch(found.table, id, fields);
  if (action === 'draft') return { ok: true, draftId: await app.use(writeOnce)(`reply:${id}`, () => draftFor(app, found.mail)) };
  if (action === 'snooze') {
    const until = new Date(app.now());
    until.setDate(until.getDate() + days);
    await mark({ snoozedUntil: until.toISOString() });
    return { ok: true, until: until.toISOString() };
  }
  if (action === 'unsubscribe' && !(await optOut(app, found.mail)))
    return refuse(409, 'The sender is on no record, so there is nobody to opt out. Mark the reply done instead.');
  await mark(settled);
  return { ok: true };
}

export const answerReplyTriage: Answered[] = [
  answer(replyTriage, { mode: z.string().optional() }, async ({ mode }, app) => {
    const items = await app.use(repliesBySide)(mode ?? '');
    const counts = [...Map.groupBy(items, ({ category }) => category)].map(([category, all]) => [category, all.length]);
    return { ok: true, total: items.length, summary: Object.fromEntries(counts), items };
  }),
  answer(
    anyAction,
    {
      action: z.enum(['draft', 'done', 'snooze', 'unsubscribe']),
      id: z.string(),
      days: z.number().int().min(1).max(365).optional(),
    },
    (sent, app) => act(app, sent),
  ),
  answer(settleReplies, { ids: z.array(z.string()).min(1), action: z.enum(['done', 'delete']) }, async ({ ids, action }, app) => {
    const change: Partial<AnyMail> = action === 'done' ? settled : { triaged: true, inboxHidden: true };
    let updated = 0;
    for (const id of new Set(ids)) {
      const found = mailAt(app, id);
      if (found && (await app.store.patch(found.table, id, change))) updated += 1;
    }
    return { ok: true, updated, missing: new Set(ids).size - updated };
  }),
];
