/** What a received mail does to the outreach: a bounce, an absence, a reply. */
import { isGuessed, noGuess } from '#book/contacts/shared/guessed-address.ts';
import { mayBeSameFirstName } from '#book/contacts/shared/same-person.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { App } from '#core/server/app.ts';
import { timeOf, wasSent, type Email, type EmailSend } from '#mail/mailbox/shared/message.ts';
import { rules } from '#outreach/automations/server/door.ts';
import { bounces, sendQueue } from '#outreach/sequences/server/door.ts';
import { minuteMs } from '#outreach/sequences/shared/schedule.ts';
import {
  _extractBouncedRecipient,
  addressesIn,
  diagnosisOf,
  isDeliveryReport,
  isFinalFailure,
  isRefusal,
  statusOf,
  textOfReport,
} from '../shared/bounce.ts';
import { asksToUnsubscribe, calendarAnswer, ownWords } from '../shared/intent.ts';
import { _oooParse, autoReplySubject, hasLeft, isAutoAnswer } from '../shared/replies.ts';
import { optOut, peopleAt, type Person } from './people.ts';
import { _oooApply, _sigHarvestApply, giveUpAddress, markBounced, markLeft, tellOfOutcome } from './reply-effects.ts';

const bySystem = { actor: 'system' };
/** What clocks may differ by, and a mail may wait for the next sync. */
const slackMs = 10 * minuteMs;
const mostAddresses = 20;

const msOf = (mail: EmailSend): number => Date.parse(timeOf(mail));

/** Whether a mail came after its mailbox was first read: a first sync brings years of old ones. */
async function isRecent({ store, now }: App, mail: Email): Promise<boolean> {
  const id = `mailbox ${mail.accountEmail}`;
  const mark = store.get('tracking_mark', id) ?? (await store.put('tracking_mark', { id, at: now() }));
  return msOf(mail) > mark.at - slackMs;
}

/** What this app had sent to an address when a mail came, the newest first. Whatever answers that is no old mail. */
async function sentBefore({ use }: App, address: string, mail: Email): Promise<EmailSend[]> {
  const sends = await use(bounces).sendsTo(address);
  return sends.filter(
    (send) => ['sent', 'bounced', 'generated', 'handed'].includes(send.status ?? '') && msOf(send) < msOf(mail) + slackMs,
  );
}

async function wroteFromMailbox({ store }: App, addr: string): Promise<boolean> {
  return (await store.find('email', { addr })).some(wasSent);
}

/** Acts on a mail that came back for good. False when nobody learns of it that way: it went by hand to somebody who is no contact. */
async function takeFailure(app: App, report: Email, isNew: boolean): Promise<boolean> {
  const written = new Map<string, EmailSend[]>();
  for (const address of addressesIn(report).slice(0, mostAddresses)) {
    const sends = await sentBefore(app, address, report);
    if (sends.length || (isNew && (await wroteFromMailbox(app, address)))) written.set(address, sends);
  }
  const address = _extractBouncedRecipient(report, new Set(written.keys()));
  const sends = written.get(address);
  if (!sends) return false;

  const quoted = [report.inReplyTo, report.references, textOfReport(report)].join(' ');
  const send = sends.find(({ messageId }) => messageId && quoted.includes(messageId)) ?? sends[0];
  const [code, reason] = [statusOf(report), diagnosisOf(report)];
  const isRefused = isRefusal(`${code} ${reason || report.body?.slice(0, 600)}`);
  const told = { code, reason: reason.slice(0, 300) };
  if (send && !(await markBounced(app, send, timeOf(report), isRefused ? 'soft' : 'hard', told))) return true;
  // Its words tell the user what to do: the address stays.
  if (isRefused) return false;
  const [person] = await peopleAt(app, address, send?.contactId);
  const contact = person?.type === 'contact' && app.store.get('contact', person.rec.id);
  if (!contact) return Boolean(send?.sequenceId || send?.eventId || send?.isNotice);
  await giveUpAddress(app, contact, { to: address, status: statusOf(report), reason: diagnosisOf(report) }, send ?? null);
  return true;
}

async function takeBounce(app: App, report: Email, isNew: boolean): Promise<void> {
  const mark = (isBounce?: true): Promise<unknown> =>
    app.store.patch('email', report.id, { isBounce, inboxHidden: isBounce }, { actor: 'sync' });
  await mark(true);
  // Of a letter to a mistyped address nothing but the report tells that it never arrived.
  if (isFinalFailure(report) && !(await takeFailure(app, report, isNew)) && isNew) await mark();
}

/** An automatic answer that says that the person is no longer with their company. */
async function takeDeparture(app: App, contactId: string, { subject = '', body = '', addr: to = '' }: Email): Promise<void> {
  const contact = app.store.get('contact', contactId);
  if (!contact) return;
  const cancelled = await markLeft(app, contactId);
  const outcome = { to, kind: 'left', contactId, retargeted: false, exhausted: false, cancelled } as const;
  await tellOfOutcome(app, contact, { to, auto: true, subject, reason: ownWords(body) }, outcome);
}

/** A person may answer from another address than the one that was written to. */
async function answeredSend({ store }: App, { inReplyTo }: Email): Promise<EmailSend | undefined> {
  return inReplyTo ? (await store.find('email_send', { messageId: inReplyTo.trim() }))[0] : undefined;
}

/** Without the one who was written to where a colleague answers in their place. */
function writersAmong(reached: readonly Person[], { addr, fromName }: Email, writtenId: string | undefined): readonly Person[] {
  const written = reached.find(({ rec }) => rec.id === writtenId);
  if (!written || comparable(written.rec.email) === addr) return reached;
  const others = reached.filter((person) => person !== written);
  const names = others.length ? others.map(({ rec }) => rec.firstName) : [fromName];
  return names.some((name = '') => mayBeSameFirstName(written.rec.firstName ?? '', name)) ? reached : others;
}

/** Nobody is reminded of a mail that was answered, whoever did. */
async function takeReply(
  app: App,
  mail: Email,
  reached: readonly Person[],
  people: readonly Person[],
  send: EmailSend | undefined,
): Promise<void> {
  const { subject = '', body = '', addr = '' } = mail;
  if (asksToUnsubscribe(subject, body)) return optOut(app, reached, 'by a reply');
  for (const person of reached) await app.use(sendQueue)._engPauseSequence(person, 'replied');
  if (!people.length) return;

  const contactId = people.find(({ type }) => type === 'contact')?.rec.id ?? '';
  const signer = (await peopleAt(app, addr)).find(({ type }) => type === 'contact');
  const contact = app.store.get('contact', signer?.rec.id ?? '');
  if (contact) await _sigHarvestApply(app, contact, mail);
  if (contact && isGuessed(contact) && comparable(contact.email) === addr) await app.store.patch('contact', contact.id, noGuess, bySystem);

  if (!send && !(await wroteFromMailbox(app, addr))) return;
  const tracked = people.length === reached.length ? app.store.get('email_track', send?.trackId ?? '') : null;
  const row = tracked ?? { id: `reply-${mail.id}`, toKey: addr, contactId, subject };
  await app.use(rules)._engRulesEval([{ ...row, _isReply: true, _replyId: mail.id }]);
}

export async function onInbound(mail: Email, app: App): Promise<void> {
  const { subject = '', body = '', addr = '', mailClass } = mail;
  const isNew = await isRecent(app, mail);
  if (isDeliveryReport(mail)) return takeBounce(app, mail, isNew);

  const answered = await answeredSend(app, mail);
  const reached = await peopleAt(app, addr, answered?.contactId);
  const send = answered ?? (reached.length ? (await sentBefore(app, addr, mail))[0] : undefined);
  const people = writersAmong(reached, mail, answered?.contactId);
  const [person] = people;
  if (!reached.length || !(isNew || send) || calendarAnswer.test(subject)) return;

  // Someone who writes by hand that they are away has replied all the same.
  const isAutomatic = autoReplySubject.test(subject) || Boolean(mailClass);
  const isAnswer = autoReplySubject.test(subject) || (answered && mailClass === 'notification');
  if (isAnswer && person?.type === 'contact' && hasLeft(`${subject}\n${ownWords(body)}`)) return takeDeparture(app, person.rec.id, mail);
  if (isAutomatic && _oooParse(subject, body, undefined, isAutoAnswer(mail))) {
    await app.store.patch('email_track', send?.trackId ?? '', { bounce: { kind: 'ooo', at: timeOf(mail) } }, bySystem);
    return person && _oooApply(app, person.rec, mail, person.type);
  }
  if (!isAutomatic || (answered && mailClass === 'bulk')) await takeReply(app, mail, reached, people, send);
}
