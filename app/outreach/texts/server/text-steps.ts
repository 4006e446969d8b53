/** The texts of sequences: only to those who agreed, never at night, not too many a day, and not after a STOP. */
import { randomInt } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { newId } from '#core/shared/records.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { hasTextConsent } from '#book/contacts/shared/contact-status.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import { activeStatuses } from '#outreach/sequences/shared/scheduled-email.ts';
import { wantsNoMail } from '#outreach/tracking/shared/opt-out-words.ts';
import { _smsPhonesOf, lastTen } from '../shared/phone.ts';
import { DEFAULT_DAILY_CAP } from '../shared/routes.ts';
import type { InboundOutcome, TextOutcome, TextStep } from './door.ts';
import { inNoGroup, lineOf, messagesDb, numberOf, selectMessages, type Message } from './messages-db.ts';
import { deliver, unsure } from './send.ts';
import { contactsByHandle, lastRecent } from './threads.ts';

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    /** `upTo` is the last message of the Messages database that was looked at. */
    text_cursor: BaseRecord & { upTo: number };
  }
}

export const QUIET_END = 9;
const QUIET_START = 20;
const bySystem = { actor: 'system' } as const;

const stopWord = new RegExp(
  rawLines`
    ^\W*(?:please\s+|reply\s+)?
    (?:(?:stop\W+)*stop(?:p|\s*(?:all|it|promotions|2\s*end))?|s\W+t\W+o\W+p|unsubscribe|cancel|end|quit|opt[\s-]?out|revoke|arr[eê]t(?:ez)?|alto|parar)
    (?:\s+(?:please|bitte|texting(?:\s+me)?))?\W*$
  `,
  'i',
);
const [me, texts] = [
  '(?:me|us|here|(?:my|this) (?:(?:cell|mobile) )?(?:phone|cell|mobile|number))',
  '(?:any |all |more |the |these |this |your )*(?:texts?|text messages|messages|msgs|sms|promotions|spam)',
];
const yourList = '(?:(?:off|from|out)(?: of)? (?:the|this|your|all)(?: [a-z]+)? lists?)';
const before = rawLines`
  (?:
    please|pls|just|and|so|ok|okay|yes|bitte|hi|sorry|no thanks|no thank you|(?:i.?m |i am )?not interested|
    (?:can|could|would|will) you|i (?:said|told you to|asked you to)
  )
`;
/** "Stop. Not interested." But "Stop, I am driving" is no wish to get no more. */
const stopAlone = /(?:^|[.!?\n])\s*(?:(?:please|ok|okay|yes)\s+)?stop\s*(?:[.!?\n]|$)/i;
/** Said so in a sentence of its own, whatever stands around it. */
const stopSentence = new RegExp(
  `^\\W*(?:${before} )*(?:${[
    `i (?:do not|don.?t) want ${texts}|(?:stop|quit) (?:texting|messaging|contacting|bothering|bugging|spamming)(?: ${me})?|stop (?:this|${texts})`,
    `stop sending (?:${me} (?:these|this|${texts})|${texts}(?: to ${me})?)|i (?:said|told you to|asked you to) stop`,
    `(?:do not|don.?t|never) (?:text|message|contact)(?: ${me})?|(?:do not|don.?t) send ${me} ${texts}|no more (?:texts?|messages|sms)`,
    rawLines`
      (?:remove|delete|lose) my (?:phone )?number(?: ${yourList})?|take my (?:phone )?number ${yourList}|leave me alone|go away|
      f(?:uck|\*+(?:ck|k)?) off
    `,
    '(?:(?:you(?: have|(?:.ve)? got)|this is) )?(?:(?:the|a) )?wrong (?:number|person)',
    'löschen sie (?:bitte )?meine (?:handy|telefon|mobil)?nummer',
    'keine (?:sms|nachrichten) mehr(?: (?:schicken|senden|schreiben))?|(?:mir )?nicht mehr (?:schreiben|kontaktieren)',
    'no más (?:mensajes|textos|sms)|no me (?:escriban?|escribas|manden?|envíen?)(?: (?:mensajes|nada))? más|ne (?:me|nous) contactez plus',
  ].join('|')})(?: (?:again|any ?more|ever|now|please|bitte|por favor|thanks?|thank you|sorry))*\\W*$`,
  'i',
);

/** Whether a text asks for no more: else it would count as an agreement to get them. */
export const isStopText = (text: string): boolean =>
  stopWord.test(text) ||
  stopAlone.test(text) ||
  wantsNoMail('', text) ||
  text.split(/[.!?,;\n]+/).some((sentence) => stopSentence.test(sentence));

/** A mobile or phone that is not North American goes to Messages as it is written. */
function textNumber({ mobile, phone }: Contact): string {
  const usable = (written = ''): string => _smsPhonesOf({ phone: written })[0]?.e164 ?? (/^\+[\d\s().-]{7,}$/.test(written) ? written : '');
  return usable(mobile) || usable(phone);
}

function morning(now: Date, daysAhead: number, minute = 0): string {
  return new Date(now.getFullYear(), now.getMonth(), now.getDate() + daysAhead, QUIET_END, minute).toISOString();
}

/** When the quiet hours end; nothing outside them. */
export function nextSendWindow(now: Date): string | undefined {
  return now.getHours() < QUIET_END ? morning(now, 0) : now.getHours() >= QUIET_START ? morning(now, 1) : undefined;
}

async function sentOn({ store }: App, day: string): Promise<number> {
  const sent = await store.find('scheduled_email', { channel: 'text', status: 'sent' }).catch(() => []);
  return sent.filter(({ processedAt }) => processedAt && localDay(new Date(processedAt)) === day).length;
}

export async function runTextStep(app: App, { sch, contact: queued, fillVars }: TextStep): Promise<TextOutcome> {
  // A STOP of the last minute counts too.
  await readInbound(app).catch((failure) => app.log(`[text-step] new texts were not read: ${reasonOf(failure)}`));
  const contact = app.store.get('contact', queued.id) ?? queued;
  const [number, now] = [textNumber(contact), new Date(app.now())];
  if (contact.textOptOut) return { status: 'skipped', reason: 'opted out of texts' };
  if (!number) return { status: 'skipped', reason: 'no mobile or phone on the contact' };
  if (!hasTextConsent(contact)) return { status: 'skipped', reason: 'no text consent on the contact (Texts OK, or they text first)' };
  const window = nextSendWindow(now);
  if (window) return { status: 'deferred', reason: 'quiet hours', dueAt: window };
  const cap = Math.max(1, Number(app.loadConfig().textDailyCap) || DEFAULT_DAILY_CAP);
  if ((await sentOn(app, localDay(now))) >= cap)
    return { status: 'deferred', reason: `daily text cap (${cap}) reached`, dueAt: morning(now, 1, randomInt(5, 30)) };

  const text = (await fillVars(sch.textBody ?? '')).trim();
  if (!text) return { status: 'error', reason: 'the text step has no body' };
  const delivery = await deliver(app, number, { text });
  if (delivery !== 'sent') return { status: 'error', reason: delivery === 'unsure' ? unsure : 'Messages.app did not send it' };

  const step = { sequenceId: sch.sequenceId, sequenceName: sch.sequenceName, stepNum: Number(sch.stepNum) || 0 };
  const what = { activityType: 'text', subject: `Text: ${text.slice(0, 80)}`, notes: text, status: 'done', source: 'sequence-text' };
  const activity = {
    id: newId('act_', 6),
    ...what,
    contactId: contact.id,
    companyId: contact.companyId ?? '',
    date: now.toISOString(),
    ...step,
  };
  await app.store.put('activity', activity, bySystem).catch((failure) => app.log(`[text-step] activity log: ${reasonOf(failure)}`));
  return { status: 'sent' };
}

async function optOut(app: App, { id, textOptOut, firstName, email }: Contact, at: string): Promise<void> {
  if (!textOptOut) await app.store.patch('contact', id, { textOptOut: true, textOptOutAt: at }, bySystem);
  const [queue, rows] = [app.use(sendQueue), await app.store.find('scheduled_email', { contactId: id, channel: 'text' })];
  for (const row of rows) await queue.change(row.id, activeStatuses, { status: 'stopped', error: 'STOP received', processedAt: at });
  await queue.endSteps(rows, 'STOP received');
  app.log(`[text-step] STOP from ${firstName || email || id}`);
}

/**
 * A STOP holds for everybody on file with that number; any other text is the first one's agreement. Some phones answer from an
 * address: that counts for a STOP alone, as it says nothing of a number.
 */
export async function onInboundText(app: App, from: string, text: string): Promise<InboundOutcome | null> {
  if (from.includes('@') && !isStopText(text)) return null;
  const withHandle = await contactsByHandle(app);
  const contacts = [withHandle(numberOf(from)), withHandle(lastTen(from))].find((found) => found.length) ?? [];
  const [first, at] = [contacts[0], new Date(app.now()).toISOString()];
  if (!first) return null;
  if (isStopText(text)) for (const contact of contacts) await optOut(app, contact, at);
  else if (!first.textConsentAt && !first.textOptOut) await app.store.patch('contact', first.id, { textConsentAt: at }, bySystem);
  const now = app.store.get('contact', first.id) ?? first;
  return { contactId: first.id, optOut: Boolean(now.textOptOut), consentAt: firstText(now, 'textConsentAt') };
}

const atOnce = 500;

/**
 * Hands over the texts that came since the last look; the first look only notes where the database stands. Reactions and
 * what is said in a group are not said to the user. Handing one over twice does no harm, so the cursor moves last.
 */
export async function readInbound(app: App): Promise<void> {
  const db = app.use(messagesDb);
  if (!(await db._smsDbProbe())) return;
  const newest = (await db.query<{ id: number }>('SELECT IFNULL(MAX(ROWID), 0) AS id FROM message'))?.[0]?.id;
  const stored = app.store.get('text_cursor', 'inbound')?.upTo;
  if (newest === undefined || newest === stored) return;
  for (let upTo = Number(stored ?? newest); upTo < newest; upTo += atOnce) {
    const messages = await db.query<Message>(`${selectMessages} WHERE m.ROWID > ${upTo} AND m.ROWID <= ${upTo + atOnce}
      AND m.is_from_me = 0 AND IFNULL(m.associated_message_type, 0) = 0 AND ${inNoGroup} ORDER BY m.ROWID`);
    if (!messages) return;
    for (const message of messages) if (message.handle) await onInboundText(app, message.handle, lineOf(message).text);
  }
  await app.store.put('text_cursor', { id: 'inbound', upTo: newest }, bySystem);
  app.use(lastRecent).at = 0;
  app.broadcast({ type: 'new_texts' });
}
