/** What the queue of scheduled mail asks of events: which mail is theirs, and how it leaves. */
import type { App } from '#core/server/app.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { OutgoingFile } from '#mail/mailbox/shared/outgoing.ts';
import { sendQueue, type EventMail, type RenderedMail } from '#outreach/sequences/server/door.ts';
import type { ScheduledEmail } from '#outreach/sequences/shared/scheduled-email.ts';
import { _seqCloud } from '#outreach/tracking/server/door.ts';
import type { MailFile, QueuedMail, QueueFate } from '#outreach/tracking/shared/hosted.ts';
import { _evDateOf, _evWindowMs, wholeDaysOf } from '#day/calendar/shared/event-clock.ts';
import { type EventRecord, isCalledOff, venueOf } from '../shared/event.ts';
import { cancelIcs, type InvitedGuest, localIcs } from './calendar-files.ts';
import { inject } from '../shared/evening/feedback.ts';
import { eventRecords, waitingList } from './door.ts';
import { _evFeedbackFor } from './evening/feedback.ts';
import { registrantsOf } from './guests.ts';
import { invitedByColleagues } from './prospects/invite-map.ts';
import { takenOff } from './prospects/roster.ts';
import { eventOfTrack } from './team-engagement.ts';
import { _evFromNameFor, _evReplyToListFor, eventSender, organizerOf } from './page-payload.ts';
import { roomOf } from '../shared/room.ts';
import { _evVirtualOf } from '../shared/virtual.ts';

const handOffMs = 6 * 3_600_000;
/** The cloud is given at least this long. */
const noticeMs = 5000;
const lateMs = 3_600_000;

export const itemId = (id: string): string => id.replace(/[^\w-]/g, '').slice(0, 80);
const iso = (ms: number): string => new Date(ms).toISOString();

function eventOf({ store, use }: App, { sequenceId = '', eventId: own = '' }: ScheduledEmail): EventRecord | null {
  const { eventId = own } = store.get('sequence', sequenceId) ?? {};
  return use(eventRecords).byId(eventId)?.rec ?? null;
}

/** A guest's entry in their calendar, as the event stands. */
function entryOf(app: App, event: EventRecord, personId: string, to: string, from: string): InvitedGuest {
  const [config, { startsAt, meetMins }] = [app.loadConfig(), _evWindowMs(event)];
  return {
    startMs: startsAt,
    days: wholeDaysOf(event),
    to,
    meetMins,
    token: event.eventToken,
    domain: config.eventCalendarDomain,
    title: event.name,
    fromName: _evFromNameFor(event, config),
    from,
    name: app.store.get('contact', personId)?.name ?? app.store.get('lead', personId)?.name,
    sequence: roomOf(config.eventRooms ?? [], event)?.calendarSequence,
    nowMs: app.now(),
    joinUrl: _evVirtualOf(event).joinUrl,
    ...venueOf(event),
    pageUrl: event.eventUrl,
  };
}

/** What takes an event off a guest's calendar that will be on file no more when the mail leaves. */
export function cancelText(app: App, event: EventRecord, personId: string, to: string): string {
  return cancelIcs(entryOf(app, event, personId, to, organizerOf(app, app.loadConfig())));
}

/** What still waits to tell guests that a deleted event is off keeps the file for their calendars; what tells of its new time goes. */
export async function keepLastNews(app: App, event: EventRecord): Promise<void> {
  const waiting = (await app.store.find('scheduled_email', { status: 'pending' })).filter(
    ({ eventId, changesCalendar, calendarText }) => eventId === event.id && changesCalendar && !calendarText,
  );
  if (!isCalledOff(event)) return void (await app.use(sendQueue).cancel(waiting, 'event deleted'));
  for (const { id, contactId = '' } of waiting) {
    const { email = '' } = app.store.get('contact', contactId) ?? app.store.get('lead', contactId) ?? {};
    await app.use(sendQueue).change(id, ['pending'], { calendarText: cancelText(app, event, contactId, email) });
  }
}

/** The calendar invitation that some of its templates carry, and what tells guests of a change. */
function inviteFor(app: App, row: ScheduledEmail, to: string, from: string): MailFile[] {
  if (row.calendarText) return [{ name: 'cancel.ics', mime: 'text/calendar', text: row.calendarText }];
  const isWanted = row.changesCalendar === true || app.store.get('followup', row.followupId ?? '')?.attachInvite === true;
  const event = isWanted ? eventOf(app, row) : null;
  if (!event) return [];
  const isOff = isCalledOff(event);
  const text = (isOff ? cancelIcs : localIcs)(entryOf(app, event, row.contactId ?? '', to, from));
  return text ? [{ name: isOff ? 'cancel.ics' : 'invite.ics', mime: 'text/calendar', text }] : [];
}

function itemFor(app: App, row: ScheduledEmail, mail: RenderedMail, sendAt: number): QueuedMail & RenderedMail {
  const [config, event] = [app.loadConfig(), eventOf(app, row)];
  const from = config.userEmail ?? '';
  return {
    id: itemId(row.id),
    sendAt,
    kind: 'event',
    ...mail,
    fromName: event ? _evFromNameFor(event, config) : '',
    replyTo: event ? _evReplyToListFor(event, config) : from,
    files: inviteFor(app, row, mail.to, organizerOf(app, config)),
  };
}

/** A handed mail has gone after all. */
async function noteSent(
  { store }: App,
  row: ScheduledEmail,
  { sentAt, messageId }: Pick<QueueFate, 'sentAt' | 'messageId'>,
): Promise<void> {
  const at = sentAt ? iso(sentAt) : (row.cloudSendAt ?? '');
  await store.patch('scheduled_email', row.id, { status: 'sent', sentAt: at });
  if (row.sendId) await store.patch('email_send', row.sendId, { status: 'sent', sentAt: at, ...(messageId && { messageId }) });
}

/** Takes a mail back that was cancelled, held or moved here. One that has gone meanwhile is put on file as sent. */
export const withdrawing: Retried<{ id: string }> = {
  kind: 'event-mail-back',
  async attempt({ id }, app) {
    const answer = await app.use(_seqCloud).call(app.loadConfig(), '/seqCancel', { ids: [itemId(id)] });
    if (!answer.ok) throw new Error(answer.error);
    const [fate, row] = [answer.items[0], app.store.get('scheduled_email', id)];
    if (!row) return;
    if (fate?.status === 'sending') throw new Error('It is leaving at this moment.');
    if (fate?.status === 'sent') return noteSent(app, row, fate);
    await app.store.patch('scheduled_email', id, { cloudSendAt: undefined });
    if (row.sendId) await app.store.patch('email_send', row.sendId, { status: 'cancelled' });
  },
};

/** Reads back what the cloud did with the mails that it was handed. */
export async function readHanded(app: App): Promise<void> {
  const { store, use } = app;
  const handed = await store.find('scheduled_email', { status: 'handed' });
  const past = handed.filter(({ cloudSendAt = '' }) => Date.parse(cloudSendAt) < app.now()).slice(0, 1000);
  if (!past.length) return;
  const answer = await use(_seqCloud).call(app.loadConfig(), '/seqFate', { ids: past.map(({ id }) => itemId(id)) });
  if (!answer.ok) return;
  const fates = new Map(answer.items.map((fate) => [fate.id, fate]));
  for (const row of past) {
    const fate = fates.get(itemId(row.id));
    const isLate = app.now() - Date.parse(row.cloudSendAt ?? '') > lateMs;
    // The cloud forgets in time: what it no longer knows long after its time has gone.
    if (fate?.status === 'sent' || fate?.mayHaveGone || (fate?.status === 'unknown' && isLate)) await noteSent(app, row, fate);
    else if (fate?.status === 'failed') {
      await use(sendQueue).change(row.id, ['handed'], { status: 'pending', takenBack: true, cloudSendAt: undefined, error: fate.error });
      if (row.sendId) await store.remove('email_send', row.sendId);
    }
  }
}

/** Why a guest is not invited; of two registrations of one person the later line counts. */
const answers = [
  ['unregistered', 'has cancelled their registration'],
  ['waitlist', 'is on the waiting list'],
  ['registered', 'has a seat already'],
] as const;

export function makeEventMail(app: App): EventMail {
  const { store, use } = app;
  const isEventMail: EventMail['isEventMail'] = (row) =>
    Boolean(store.get('sequence', row.sequenceId ?? '')?.eventId) || row.kind === 'event_notice';
  return {
    handOffMs,
    isEventMail,
    eventOf(sequence) {
      const record = use(eventRecords).byId(firstText(sequence, 'eventId', 'marketingEventId', 'event'))?.rec;
      return record ? { record, date: _evDateOf(record) } : null;
    },
    async invitationOf({ id: sequenceId, eventId = '' }) {
      const event = use(eventRecords).byId(eventId)?.rec;
      if (event?.inviteSeqId !== sequenceId) return null;
      const said = new Map(takenOff(event).map((id) => [id, 'was taken off the event’s list by a colleague']));
      for (const id of await invitedByColleagues(app, eventId)) said.set(id, 'was invited already');
      for (const { invHidden, contactId = '' } of await store.find('scheduled_email', { sequenceId, status: 'sent' }))
        if (!invHidden) said.set(contactId, 'was invited already');
      const guests = await registrantsOf(app, eventId);
      for (const [state, words] of answers)
        for (const { id, contactId = '', email } of guests.get(state) ?? [])
          for (const key of [id, contactId, comparable(email)]) if (key) said.set(key, words);
      const isDown = Boolean(event['unpublishedAt']);
      return {
        closed: isCalledOff(event)
          ? 'This event is called off.'
          : isDown
            ? 'The page that the invite leads to is taken down. Publish it again first.'
            : '',
        answerOf: (person) => [...addressesHeld(person), person.id].map((key) => said.get(key)).find(Boolean) ?? '',
      };
    },
    async eventOfTrack(trackId) {
      const found = use(eventRecords).byId(await eventOfTrack(app, trackId));
      return found && { type: found.type, id: found.rec.id };
    },
    prePull: (due) => use(waitingList).prePull(due),
    swap: (row) => use(waitingList).swap(row),
    _evFeedbackFor: (row, contact) => _evFeedbackFor(app, row, contact),
    inject,
    filesFor: (row, to, from) =>
      inviteFor(app, row, to, from).map(({ name, text }): OutgoingFile => ({
        name,
        mime: `text/calendar; charset=utf-8; method=${/^METHOD:(\w+)/m.exec(text)?.[1]}`,
        data: Buffer.from(text).toString('base64'),
      })),
    senderFor(row) {
      const event = isEventMail(row) && eventOf(app, row);
      return event ? eventSender(event, app.loadConfig()) : {};
    },
    wants(row, nowMs) {
      const due = Date.parse(row.dueAt ?? '');
      if (row.status !== 'pending' || row.takenBack || row.channel || !isEventMail(row) || Number.isNaN(due)) return false;
      // Still being taken back from its last time.
      if (row.cloudSendAt) return false;
      // Whether an invite is the waiting list's is known only when it goes.
      const ahead = eventOf(app, row)?.inviteSeqId === row.sequenceId ? 0 : handOffMs;
      return due <= nowMs + ahead;
    },
    async hand(row, mail) {
      const sendAt = Math.max(app.now() + noticeMs, Date.parse(row.dueAt ?? '') || 0);
      const result = await use(_seqCloud).hand(app.loadConfig(), '/seqQueue', itemFor(app, row, mail, sendAt));
      if (result.ok) {
        app.log(`[seq-cloud] handed to the cloud: ${mail.to} at ${iso(sendAt)} (${row.sequenceName} step ${row.stepNum})`);
        return { ok: true, cloudSendAt: iso(sendAt) };
      }
      const { error = 'not queued', sentAt, messageId } = result;
      return {
        ok: false,
        error,
        ...(error === 'already sent' && { alreadySent: true }),
        ...(sentAt && { sentAt: iso(sentAt) }),
        ...(messageId && { messageId }),
      };
    },
    async send(row, mail) {
      // Under the id of the hand-off, so that a mail whose answer was lost on the way goes no second time.
      const result = await use(_seqCloud).hand(app.loadConfig(), '/seqSend', itemFor(app, row, mail, app.now()));
      const { error = 'The relay gave no answer.', messageId, isOffline = false, held, waits } = result;
      if (result.ok || error === 'already sent') return { ok: true, ...(messageId && { messageId }) };
      const outcome = held ? 'held' : (isOffline || waits) && 'later';
      return { ok: false, error, isOffline, ...(outcome && { outcome }) };
    },
    async leftHanded({ id }) {
      const back = await use(retries).ensure(withdrawing, id, { id });
      if (!back.ok) app.log(`[seq-cloud] ${id} is still being taken back: ${reasonOf(back.error)}`);
    },
  };
}
