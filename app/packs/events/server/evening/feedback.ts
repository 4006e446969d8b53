/** Asks the guests who came how it was, and keeps what they answer. */
import type { App } from '#core/server/app.ts';
import { address, eventsBase } from '#core/shared/addresses.ts';
import type { BaseRecord } from '#core/shared/records.ts';
import { contactAt } from '#book/contacts/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import {
  clean,
  feedbackBlock,
  feedbackLink,
  feedbackPage,
  isAsking,
  noteText,
  type FeedbackAnswer,
} from '../../shared/evening/feedback.ts';
import { eventRecords, type FoundEvent } from '../door.ts';
import { _evBrandFor } from '../page-payload.ts';

export interface EventFeedback extends BaseRecord, Omit<FeedbackAnswer, 'updatedAt'> {
  /** When the guest changed it last, in milliseconds; `updatedAt` is the store's own. */
  changedAt: number;
  eventId: string;
  eventType: string;
  contactId: string;
  companyId: string;
  /** When it was first stored here. */
  receivedAt: string;
  updatedAtIso: string;
  /** The guest's question was answered. */
  answeredAt?: string;
}
declare module '#core/shared/records.ts' {
  interface RecordTypes {
    event_feedback: EventFeedback;
  }
}
declare module '../../shared/event.ts' {
  interface EventRecord {
    /** Its guests are not asked how it was. */
    feedbackOff?: boolean;
  }
}

export function _evFbRec(app: App, id: string): FoundEvent | null {
  return app.use(eventRecords).byId(id);
}

const safe = (id: string): string => id.replace(/[^\w-]/g, '');
const purpose = 'Looks whether the feedback page for guests of events is up';
const reuseMs = 20 * 60_000;
const memos = new WeakMap<object, { at: number; live: boolean }>();

/** No link is mailed to a page that would not take the answer. */
export async function _evFeedbackLive(app: App, force = false): Promise<boolean> {
  const memo = memos.get(app.store);
  if (!force && memo && Math.abs(app.now() - memo.at) < reuseMs) return memo.live;
  const config = app.loadConfig();
  const [site, base] = [address(config, 'siteBaseUrl'), eventsBase(config)];
  const ask = (url: string): Promise<Response> => app.fetch(purpose, url, { signal: AbortSignal.timeout(8000) });
  const page = async (): Promise<boolean> => {
    const answer = await ask(feedbackPage(site));
    return answer.ok && (await answer.text()).includes('feedbackSubmit');
  };
  const works = async (): Promise<boolean> => {
    const answer = (await (await ask(`${base}/feedbackGet?e=probe-000000&r=probe-000000`)).json()) as { ok?: boolean; error?: string };
    return answer.ok === false && /link is not valid/i.test(answer.error ?? '');
  };
  const live = await Promise.all([page(), works()]).then(
    (both) => both.every(Boolean),
    () => false,
  );
  memos.set(app.store, { at: app.now(), live });
  return live;
}

/** The block that asks this guest, for the follow-ups to those who came; null where nobody is asked. */
export async function _evFeedbackFor(app: App, row: ScheduledEmail, contact: Contact): Promise<string | null> {
  try {
    const email = contact.email?.toLowerCase() ?? '';
    if (!isAsking(row.anchor) || !row.sequenceId || !email) return null;
    const event = _evFbRec(app, app.store.get('sequence', row.sequenceId)?.eventId ?? '')?.rec;
    if (!event?.eventToken || row.sequenceId === event.noShowSeqId || event.feedbackOff === true) return null;
    if (!(await _evFeedbackLive(app))) return null;
    const addresses = addressesHeld(contact);
    const registration = (await app.store.find('lead', { eventId: event.id })).find(
      (lead) =>
        lead.eventRegId?.startsWith(`${event.eventToken}:`) &&
        (lead.contactId === contact.id || lead.id === contact.id || addresses.includes(lead.email?.toLowerCase() ?? '-')),
    );
    const rid = registration?.eventRegId?.split(':').at(-1);
    if (!rid) return null;
    // Who has answered is reminded of it once, and not asked again.
    if (row.anchor !== 'event_day_after' && (await app.store.find('event_feedback', { eventId: event.id, rid })).length) return null;
    const { accent } = await _evBrandFor(app, event);
    return feedbackBlock(feedbackLink(address(app.loadConfig(), 'siteBaseUrl'), event.eventToken, rid), accent);
  } catch {
    return null;
  }
}

/** Stores the answers that are new or newer than what is known, and counts them. */
export async function _evFeedbackStore(app: App, list: readonly unknown[]): Promise<number> {
  const events = new Map<string, FoundEvent | null>();
  let fresh = 0;
  for (const given of list) {
    const answer = clean(given);
    if (!answer) continue;
    const { updatedAt: changedAt, ...said } = answer;
    const { token, rid } = said;
    const id = `evfb_${safe(token).slice(0, 60)}_${safe(rid)}`;
    const before = app.store.get('event_feedback', id);
    if (before && before.changedAt >= changedAt) continue;
    if (!events.has(token)) events.set(token, await app.use(eventRecords).byToken(token));
    const event = events.get(token);
    if (!event) continue;
    const contact = await contactAt(app, said);
    const { id: contactId = '', companyId = '' } = contact ?? {};
    const now = new Date(app.now()).toISOString();
    const receivedAt = before?.receivedAt ?? now;
    const own = { id, eventId: event.rec.id, eventType: event.type, contactId, companyId, receivedAt, updatedAtIso: now };
    await app.store.put('event_feedback', { ...before, ...said, changedAt, ...own }, { actor: 'system' });
    if (contact) {
      const text = noteText(answer, firstText(event.rec, 'name', 'title'));
      const note = {
        id: `Note-evfb-${safe(rid)}`,
        noteType: 'info',
        kind: 'event_feedback',
        eventId: event.rec.id,
        text,
        sentBy: displayName('contact', contact),
      };
      await app.use(notes).addNoteToEntity('contact', contactId, { ...note, companyId, createdAt: receivedAt });
    }
    fresh += 1;
  }
  return fresh;
}
