/** What the user does with a reply that waits: has an answer drafted, puts it off, settles it or opts its sender out. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, Refusal, type Reply } from '#core/server/reply.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { newId } from '#core/shared/records.ts';
import type { Route } from '#core/shared/route.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { updateStatus } from '#book/contacts/shared/contact-routes.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { answeringSubject } from '#mail/inbox/shared/turns/threads.ts';
import { findMail, mailReading } from '#mail/mailbox/server/door.ts';
import { otherAddress, type AnyMail } from '#mail/mailbox/shared/message.ts';
import { answering } from '#mail/mailbox/shared/triage-drafts.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { ownWords } from '#outreach/tracking/shared/intent.ts';
import { allowSender, draftReply, replyTriage, settleReplies, type OptedOut } from '../../shared/reply-triage.ts';
import { writeOnce } from '../drafts/once.ts';
import { draftAnswering } from '../drafts/waiting.ts';
import { writeTo } from '../drafts/write.ts';
import { unanswered } from './unanswered.ts';
import { repliesBySide, writerAt } from './waiting.ts';

/** What the writer of a mail says in it themselves, as an answer to it needs it. */
export const questionIn = ({ use }: App, mail: AnyMail): string => ownWords(use(mailReading).wordsOf(mail), mail.from).slice(0, 3000);

/** Who wrote a mail, which may be filed under another of their addresses. */
const senderOf = (mail: AnyMail): string => otherAddress({ ...mail, contactEmail: '' }) || otherAddress(mail);

/** Gives the draft that answers a mail, and has it written where there is none. */
async function draftFor(app: App, mail: AnyMail): Promise<string> {
  const waiting = await draftAnswering(app, mail.id);
  if (waiting) return waiting.id;
  const sender = senderOf(mail);
  const writer = writerAt(app, await app.use(addressIndex)(), sender);
  // Of somebody on no record, their company is known.
  const companyId = writer.record
    ? (writer.record.companyId ?? '')
    : ((await unanswered(app)).find(({ id }) => id === mail.id)?.acct ?? '');
  const { type, record } = writer.record ? writer : (accountWith(app.store, companyId) ?? {});
  if (!type || !record) throw new Refusal('Add the sender as a contact first: a reply is written from what is known of them.');
  const { subject = '' } = mail;
  const whose = writer.record ? displayName(type, record) : mail.fromName || sender;
  const task = `a reply to this email from ${whose}, answering each thing it asks.\nSubject: ${subject}\n${questionIn(app, mail)}`;
  const { body } = await writeTo(app, { type, record }, task);
  const draft = await app.store.put('email_send', {
    id: newId('Draft-', 5),
    // The sender may want answers elsewhere.
    to: firstAddress(mail.replyTo ?? '') || sender,
    subject: answeringSubject(subject),
    body,
    ...answering(mail),
    contactId: type === 'contact' ? record.id : '',
    contactEmail: sender,
    companyId,
    kind: 'reply',
    source: 'triage',
    status: 'generated',
  });
  return draft.id;
}

/** Nor does the conversation wait in the inbox, where this can be taken back. */
const settled: Partial<AnyMail> = { triaged: true, noreply: true };
const waitsAgain: Partial<AnyMail> = { triaged: false, noreply: false };

interface Sent {
  action: 'draft' | 'done' | 'snooze' | 'unsubscribe';
  id: string;
  days?: number | undefined;
}
interface Done {
  ok: true;
  draftId?: string;
  until?: string;
  optedOut?: OptedOut[];
}
const anyAction: Route<Sent, Done> = { method: draftReply.method, path: draftReply.path };

/** Everybody with the sender's address counts as opted out. Gives those for whom that is new; nothing where nobody has it. */
async function optOut(app: App, mail: AnyMail): Promise<OptedOut[] | undefined> {
  const known = (await app.use(addressIndex)()).withAddress(senderOf(mail));
  const optedOut: OptedOut[] = [];
  for (const { type, id } of known) {
    if (type === 'company') continue;
    const before = app.store.get(type, id);
    const isNews = !_doNotContact(before);
    const changed = type === 'contact' && (await app.api(updateStatus, { contactId: id, email: '', status: 'opt-out' }));
    const cancelled = changed && changed.ok ? changed.cancelled : 0;
    if (isNews) optedOut.push({ type, id, status: String(before?.status ?? ''), cancelled });
    const rec = await app.store.patch(type, id, { unsubscribed: true } as object);
    if (rec && isNews) await app.use(rules)._autoEvalEvent('email.unsubscribed', { type, rec });
  }
  return known.some(({ type }) => type !== 'company') ? optedOut : undefined;
}

async function allow(app: App, { type, id, status }: OptedOut): Promise<void> {
  if (type === 'contact') await app.api(updateStatus, { contactId: id, email: '', status, liftOptOut: true });
  else await app.store.patch('lead', id, { unsubscribed: undefined });
}

async function act(app: App, { action, id, days = 1 }: Sent): Promise<Done | Reply> {
  const found = findMail(app.store, id);
  if (!found) return refuse(404, 'That email is not on file any more.');
  const mark = (fields: Partial<AnyMail>): Promise<unknown> => app.store.patch(found.table, id, fields);
  if (action === 'draft') return { ok: true, draftId: await app.use(writeOnce)(`reply:${id}`, () => draftFor(app, found.mail)) };
  if (action === 'snooze') {
    const until = new Date(app.now());
    until.setDate(until.getDate() + days);
    await mark({ snoozedUntil: days ? until.toISOString() : undefined });
    return { ok: true, until: until.toISOString() };
  }
  const optedOut = action === 'unsubscribe' ? await optOut(app, found.mail) : [];
  if (!optedOut) return refuse(409, 'The sender is on no record, so there is nobody to opt out. Mark the reply done instead.');
  await mark(settled);
  return { ok: true, ...(action === 'unsubscribe' && { optedOut }) };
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
      days: z.number().int().min(0).max(365).optional(),
    },
    (sent, app) => act(app, sent),
  ),
  answer(
    allowSender,
    {
      id: z.string(),
      optedOut: z.array(z.object({ type: z.enum(['contact', 'lead']), id: z.string(), status: z.string(), cancelled: z.number() })),
    },
    async ({ id, optedOut }, app) => {
      for (const person of optedOut) await allow(app, person);
      const found = findMail(app.store, id);
      if (found) await app.store.patch(found.table, id, waitsAgain);
      return { ok: true };
    },
  ),
  answer(settleReplies, { ids: z.array(z.string()).min(1), action: z.enum(['done', 'delete']) }, async ({ ids, action }, app) => {
    const change: Partial<AnyMail> = action === 'done' ? settled : { triaged: true, inboxHidden: true };
    let updated = 0;
    for (const id of new Set(ids)) {
      const found = findMail(app.store, id);
      if (found && (await app.store.patch(found.table, id, change))) updated += 1;
    }
    return { ok: true, updated, missing: new Set(ids).size - updated };
  }),
];
