/** Follow-ups that the AI writes for the user to look at. None is ever sent from here. */
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { ai } from '#ai/models/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { draftEmail, type WrittenMail } from '#mail/composer/shared/routes.ts';
import type { EmailSend } from '#mail/mailbox/shared/message.ts';
import { hotList } from '#outreach/automations/shared/routes.ts';
import { _doNotContact } from '#outreach/sequences/shared/do-not-contact.ts';
import { staleDraftKeys } from '../../shared/draft-skip.ts';
import type { ItemRef } from '../../shared/morning-brief.ts';
import { engFor } from '../day/engagement.ts';
import { writeOnce } from './once.ts';
import { waitingTo, writtenTo } from './waiting.ts';

export interface Person {
  type: 'contact' | 'lead';
  record: Contact | Lead;
}

export function personOf({ store }: App, { type, id }: ItemRef): Person | null {
  const record = type === 'contact' || type === 'lead' ? store.get(type, id) : null;
  return record && { type: type as Person['type'], record };
}

/** The task with the user's standing instructions. */
function guided({ loadConfig }: App, task: string): string {
  const guidance = loadConfig().followupGuidance?.trim();
  return guidance ? `${task}\nThe user's standing instructions for such mails: ${guidance}` : task;
}

/** Throws the AI's own sentence when nothing was written. */
export async function writeTo(app: App, { type, record }: { type: string; record: { id: string } }, task: string): Promise<WrittenMail> {
  return askSelf(app, draftEmail, { entityType: type, entityId: record.id, intent: guided(app, task) });
}

/** Nobody gets a draft whom a sequence writes to, who opted out, or whose address came back. */
function mayGetDraft({ record }: Person): boolean {
  const email = firstText(record, 'email').toLowerCase();
  const { emailCandidates = [] } = record as Contact;
  const hasBounced = emailCandidates.some(({ address, deliverable }) => address.toLowerCase() === email && deliverable === 'bounced');
  return Boolean(email) && !hasBounced && !_doNotContact(record) && !staleDraftKeys([record]).size;
}

/** A follow-up to one person, or the one that waits already; null for who must not get any. */
export async function followUpDraft(app: App, person: Person): Promise<EmailSend | null> {
  if (!mayGetDraft(person)) return null;
  return app.use(writeOnce)(`${person.type}:${person.record.id}`, () => writeFollowUp(app, person));
}

async function writeFollowUp(app: App, person: Person): Promise<EmailSend | null> {
  const { type, record } = person;
  const waiting = await waitingTo(app, record);
  if (waiting) return waiting;
  const task = `a short follow-up to ${displayName(type, record) || 'this person'} that takes up what happened last and ends in one easy question`;
  const { subject: written, body } = await writeTo(app, person, task);
  // Some models write no subject.
  const subject = written || 'Following up';
  const email = firstText(record, 'email');
  const about = {
    entityType: type,
    entityId: record.id,
    contactId: type === 'contact' ? record.id : '',
    companyId: record.companyId ?? '',
  };
  const draft = { id: newId('Draft-', 5), to: email, contactEmail: comparable(email), subject, body, bodyText: body, ...about };
  return app.store.put('email_send', { ...draft, kind: 'followup', source: 'brief', status: 'generated' });
}

const overnightMost = 5;
const hoursAhead = 2;
const againMs = 3_600_000;

declare module '#core/shared/records.ts' {
  interface RecordTypes {
    /**
     * The day on which the drafts of the night were last written, and when that failed last; and for a brief, when its account’s
     * news were last read, and which.
     */
    brief_mark: BaseRecord & { day: string; at?: string; news?: string };
  }
}

/** Whether the user has seen to what made a person hot: a mail went to them since, or waits for its hour, or its draft was dismissed. */
async function isSeenTo(app: App, { record }: Person, hotAt: string): Promise<boolean> {
  const [{ lastOut }, rows] = [await engFor(app, record), await writtenTo(app, record)];
  return (
    lastOut > hotAt || rows.some(({ status = '', updatedAt = '' }) => ['scheduled', 'discarded'].includes(status) && updatedAt > hotAt)
  );
}

/** Once a day, from two hours before the brief is wanted: the hottest people without a draft get one. */
export async function draftOvernight(app: App): Promise<void> {
  const { briefAutoDraft, briefTime = '' } = app.loadConfig();
  const now = new Date(app.now());
  const [hour = 7, minute = 0] = /^\d{1,2}:\d{2}$/.test(briefTime) ? briefTime.split(':').map(Number) : [];
  const today = localDay(now);
  const isEarly = now.getHours() * 60 + now.getMinutes() < (hour - hoursAhead) * 60 + minute;
  const { day, at = '' } = app.store.get('brief_mark', 'overnight') ?? {};
  if (briefAutoDraft === false || isEarly || day === today || Math.abs(app.now() - Date.parse(at)) < againMs || !app.use(ai)._aiReady())
    return;
  const mark = (fields: { day: string; at?: string }): Promise<unknown> =>
    app.store.put('brief_mark', { id: 'overnight', ...fields }, { actor: 'system' });
  const hot = await app.api(hotList, {});
  let written = 0;
  let failed = 0;
  for (const one of hot.ok ? hot.hot : []) {
    const person = personOf(app, one);
    if (!person || !mayGetDraft(person) || (await waitingTo(app, person.record)) || (await isSeenTo(app, person, one.hotAt))) continue;
    if (written === overnightMost) break;
    try {
      await followUpDraft(app, person);
      written += 1;
      failed = 0;
    } catch (error) {
      app.log(`[brief] no draft overnight: ${reasonOf(error)}`);
      // The AI may decline one mail; a refused key or a computer that is offline stops them all.
      if (++failed === 2) break;
    }
  }
  await mark(failed === 2 || (failed && !written) ? { day: day ?? '', at: now.toISOString() } : { day: today });
}

export const nobodyKnown = (): Refusal => new Refusal('Add the recipient as a contact first: the AI writes from what is known of them.');
