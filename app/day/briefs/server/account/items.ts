/** Everything on a record that its brief is written from. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { phrase } from '#core/shared/phrase.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { people } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Document } from '#book/documents/shared/document.ts';
import { _isAiNote } from '#book/notes/shared/ai-note.ts';
import { notesOn } from '#book/notes/server/door.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { localDayOf, onTheClock } from '#book/records/shared/calendar-day.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { wall } from '#mail/filing/server/door.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { isPrivateMail } from '#mail/mailbox/shared/mailbox-side.ts';
import { type AnyMail, timeOf } from '#mail/mailbox/shared/message.ts';
import { calendarAnswer } from '#outreach/tracking/shared/intent.ts';
import { messages } from '#outreach/texts/server/door.ts';
import { _smsPhonesOf } from '#outreach/texts/shared/phone.ts';
import type { BriefItem } from '../door.ts';
import { _briefRecordItem, _briefZoneItems, dealsOf } from './builder.ts';
import { docSkipWhy, itemOf } from './doc-fold.ts';

/** Notes that log what happened; what they log is read itself, or says nothing of the account. */
const loggedKinds = /^(?:status|stage|event|import|email|sequence|meeting_log|activity)/;
/** An AI's note counts where it sums up what people said. */
const summaryPrompts = /summar|recap|meeting notes|thread/i;
const shortest = 12;

export function noteCounts(note: Note & { aiRun?: unknown; aiGenerated?: unknown }): boolean {
  const { system, isTranscript, kind = '', source, syncedFromInstall, promptName = '', aiRun, aiGenerated } = note;
  // What was prepared for a meeting was itself written from what is on file.
  if (
    source === 'meeting_prep' ||
    String(system) === 'true' ||
    isTranscript ||
    textOf(note).trim().length < shortest ||
    loggedKinds.test(kind.toLowerCase())
  )
    return false;
  if (syncedFromInstall || summaryPrompts.test(promptName)) return true;
  return kind === 'ai_note' ? !promptName && !aiRun && !aiGenerated : !_isAiNote(note) && !aiRun && !aiGenerated;
}

const notWritten = /bulk|event|newsletter|promo|notification/i;

export function mailCounts({ subject = '', direction, dir, mailClass = '', listUnsub, body, bodyText, inboxHidden }: AnyMail): boolean {
  const isIn = !(direction || dir) || /^(?:in|inbound|received)$/i.test(direction || dir || '');
  return (
    isIn &&
    !inboxHidden &&
    !calendarAnswer.test(subject) &&
    !notWritten.test(mailClass) &&
    !listUnsub &&
    Boolean(subject || body || bodyText)
  );
}

/** As it is: the heavy fields of a record are read when somebody looks at them. */
const recOf = (record: object): BriefItem['rec'] => record as BriefItem['rec'];

const noteItem = (note: Note): BriefItem => ({ kind: 'note', at: String(note.date || note.createdAt || ''), rec: recOf(note) });

/** A talk that was pasted as a note is read as one, once it was evaluated. Of a recorded one the call itself is read. */
function talkItem({ store }: App, note: Note): BriefItem | [] {
  const { isTranscript, transcriptId = '', aiEvaluation, aiOpenPricing, aiHighlights, aiNextSteps, aiCustomerActions } = note;
  if (!isTranscript || !aiEvaluation || store.get('transcript', transcriptId)) return [];
  const summary = [aiEvaluation, aiOpenPricing].filter(Boolean).join('\n');
  const read = { summary, signals: aiHighlights, next_steps: aiNextSteps, commitments: aiCustomerActions };
  return { ...noteItem(note), kind: 'transcript', rec: recOf({ ...note, ...read }) };
}

async function notesOf(app: App, type: string, recordId: string): Promise<BriefItem[]> {
  const notes = await notesOn(app.store, type, recordId);
  return notes.flatMap((note) => (noteCounts(note) ? noteItem(note) : talkItem(app, note)));
}

/** So many mails of an account are looked at, the newest. */
const mostMails = 400;

async function mailsOf({ store, use, loadConfig }: App, accountId: string): Promise<BriefItem[]> {
  const found: { tbl: 'email' | 'email_send'; id: string }[] = [];
  await eachInSteps(await use(mailIndex).mails(), ({ tbl, id, acct, dir, gone }) => {
    if (acct === accountId && dir === 'in' && !gone) found.push({ tbl, id });
    return found.length < mostMails;
  });
  const items: BriefItem[] = [];
  // A friend on file may also write to the user's private mailbox. Colleagues read the brief, so that mail is left out, filed here or not.
  const [isOfLife, config] = [use(wall)._sideOf(accountId) === 'life', loadConfig()];
  for (const table of ['email', 'email_send'] as const) {
    const ids = found.flatMap(({ tbl, id }) => (tbl === table ? id : []));
    await eachInSteps(store.findLeanIds(table, ids) as AnyMail[], (mail) => {
      if (mailCounts(mail) && (isOfLife || !isPrivateMail(mail, 'in', config)))
        items.push({ kind: 'mail', at: timeOf(mail), rec: recOf(mail) });
    });
  }
  return items;
}

const longestThread = 5000;

/** One item for each person with texts; a newer text makes it a new one. */
export async function textItem(app: App, contact: Contact): Promise<BriefItem | null> {
  const phones = _smsPhonesOf(contact);
  const reader = app.use(messages);
  for (const { digits } of phones) {
    const thread = await reader._smsThread(digits);
    const rows = thread.ok ? thread.rows.filter(({ text }) => text?.trim()) : [];
    const last = rows.at(-1);
    if (!last) continue;
    const name = personName(contact) || contact.name || 'them';
    const lines = rows.map(({ at, fromMe, text }) => {
      return `[${onTheClock(String(at))}] ${fromMe ? 'Me' : name}: ${text?.slice(0, 600)}`;
    });
    // Of a long talk, what was said last.
    let chars = 0;
    const from = lines.findLastIndex((line) => (chars += line.length + 1) > longestThread) + 1;
    const days = [...new Set([rows[from], last].map((row) => localDayOf(String(row?.at))))].join(' to ');
    const text = `TEXT MESSAGES with ${name} (${days}):\n${lines.slice(from).join('\n')}`;
    const rec = { id: `${contact.id}:${last.id}`, title: `Texts with ${name}`, companyId: contact.companyId ?? '', text };
    return { kind: 'text', at: String(last.at), rec };
  }
  return null;
}

async function textsOf(app: App, accountId: string): Promise<BriefItem[]> {
  const members = await app.use(people).of({ companyId: accountId });
  const items: BriefItem[] = [];
  for (const { record } of members.slice(0, 100)) {
    const item = await textItem(app, record).catch(() => null);
    if (item) items.push(item);
  }
  return items;
}

/** What is filed on a record; `withPeople` on its deals and its people, too. */
export async function documentsOf(app: App, recordId: string, withPeople: boolean): Promise<Document[]> {
  const { store } = app;
  const owners = [recordId];
  if (withPeople) {
    const [deals, members] = await Promise.all([dealsOf(app, recordId), app.use(people).of({ companyId: recordId })]);
    owners.push(...deals.map(({ id }) => id), ...members.map(({ record }) => record.id));
  }
  return store.findAny('document', { entityId: owners, ...(withPeople && { companyId: [recordId] }) });
}

async function documentItems(app: App, recordId: string, withPeople: boolean): Promise<BriefItem[]> {
  return (await documentsOf(app, recordId, withPeople)).filter((document) => !docSkipWhy(document)).map(itemOf);
}

async function callsAndClips({ store }: App, accountId: string): Promise<BriefItem[]> {
  const [calls, clips] = await Promise.all([
    store.find('transcript', { companyId: accountId }),
    store.find('clip', { companyId: accountId }),
  ]);
  return [
    ...calls.flatMap((call) =>
      call.summary || call.text ? { kind: 'transcript', at: call.endedAt || call.createdAt || '', rec: recOf(call) } : [],
    ),
    ...clips.map((clip) => ({ kind: 'clip', at: clip.capturedAt || clip.createdAt || '', rec: recOf(clip) })),
  ];
}

/** The conversations of an account: notes, mail and texts. */
export async function itemsFor(app: App, accountId: string): Promise<BriefItem[]> {
  return (await Promise.all([notesOf(app, 'company', accountId), mailsOf(app, accountId), textsOf(app, accountId)])).flat();
}

/** All that a brief is written from, the oldest first. */
export async function allItems(app: App, type: string, recordId: string): Promise<BriefItem[]> {
  const record = await _briefRecordItem(app, type, recordId);
  const found = isAccount(type)
    ? [itemsFor(app, recordId), callsAndClips(app, recordId), documentItems(app, recordId, true), _briefZoneItems(app, recordId)]
    : [notesOf(app, type, recordId), documentItems(app, recordId, false)];
  const items = [...(record ? [record] : []), ...(await Promise.all(found)).flat()];
  return items.toSorted((a, b) => a.at.localeCompare(b.at));
}

const longestItem = 6000;
const listed = (label: string, items: unknown): string =>
  Array.isArray(items) && items.length
    ? `${label}: ${items.map((one) => (typeof one === 'string' ? one : firstText(Object(one) as object, 'text', 'what') || JSON.stringify(one))).join('; ')}`
    : '';

/** Tags, links and addresses; "<50 seats" is none, though a quoted line below it begins with ">". */
const tags = /<[/!a-z][^<>]*>/gi;

/** What of an item a model reads. */
export function wordsOf({ kind, rec }: BriefItem): string {
  const record = rec as AnyRecord;
  const text = (...fields: string[]): string => firstText(record, ...fields);
  const words: string[] = [];
  if (kind === 'transcript') {
    words.push(
      text('summary'),
      ...['commitments', 'objections', 'next_steps', 'signals', 'risks'].map((key) => listed(key.replace('_', ' '), record[key])),
    );
    if (!words.some(Boolean)) words.push(text('text'));
  } else if (kind === 'clip')
    words.push(
      text('url'),
      text('summary'),
      listed('facts', record['facts']),
      listed('signals', record['signals']),
      text('summary') ? '' : text('text'),
    );
  else if (kind === 'document') words.push(text('extractedText'));
  else if (kind === 'mail') words.push(phrase('Subject: ', text('subject')), text('bodyText', 'body', 'snippet').replace(tags, ' '));
  else if (kind === 'zone')
    words.push(...Object.entries(Object(record['fields']) as object).map(([label, value]) => `${label}: ${String(value)}`));
  else words.push(text('text', 'content', 'body'));
  return words
    .filter(Boolean)
    .join('\n')
    .replace(/[^\S\n]+/g, ' ')
    .slice(0, longestItem);
}

export function titleOf({ kind, rec }: BriefItem): string {
  const record = rec as AnyRecord;
  const name = firstText(record, 'title', 'subject', 'name', 'filename');
  const who = kind === 'mail' ? firstText(record, 'fromName', 'from') : firstText(record, 'contactName');
  return [name || displayName(kind, record), who && `from ${who}`].filter(Boolean).join(' ');
}
