/** A saved event that came with an account's mail is a meeting on that account. */
import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { type AnyRecord, newId, tableName } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { findMail } from '#mail/mailbox/server/door.ts';
import { _evStartHM } from '#outreach/sequences/shared/event-times.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { localClock } from '../../shared/activity-days.ts';
import { _evDateOf, _evWindowMs } from '../../shared/event-clock.ts';
import { cleanName } from '../../shared/meeting-name.ts';
import { endAfter } from '../../shared/written-time.ts';
import type { EventMeeting, KeptEvent } from '../../shared/events.ts';

const minute = 60_000;

/** Epoch milliseconds; a bare day is noon of it, on this computer's clock. NaN for no start. */
export function startOf(value: unknown): number {
  const written = String(value ?? '')
    .trim()
    .slice(0, 40);
  return Date.parse(/^\d{4}-\d\d-\d\d$/.test(written) ? `${written}T12:00` : written);
}

/** When the event begins, on its own clock. Older rows hold day and hour in `startsAt` alone. */
function startOfEvent(event: AnyRecord): string {
  const [day, start] = [_evDateOf(event), _evStartHM(event)];
  if (!day) return firstText(event, 'startsAt');
  const clock = start && [start.hour, start.minute].map((part) => String(part).padStart(2, '0')).join(':');
  return [localDay(day), clock].filter(Boolean).join('T');
}

export function asKept(event: AnyRecord): KeptEvent {
  const text = (...fields: string[]): string => firstText(event, ...fields);
  return {
    id: event.id,
    name: text('name', 'title'),
    description: text('description'),
    venue: text('venue', 'location'),
    url: text('url'),
    notes: text('notes'),
    sourceEmailId: text('sourceEmailId'),
    startsAt: startOfEvent(event),
    endsAt: text('endsAt', 'endDate'),
    insertCount: Number(event['insertCount'] ?? 0),
    // A page that was taken down keeps its address.
    registrationUrl: event['unpublishedAt'] ? '' : text('registrationUrl'),
    eventUrl: event['unpublishedAt'] ? '' : text('eventUrl'),
    locationUrl: text('locationUrl'),
  };
}

/** What a meeting repeats of its event; nothing without a day. */
function factsOf(event: AnyRecord): Partial<Activity> | undefined {
  const { name, startsAt, endsAt, url } = asKept(event);
  const [written, allDay] = [startOf(startsAt), !startsAt.includes('T')];
  // The event may run on another clock than this computer's.
  const start = (!allDay && _evWindowMs(event).startsAt) || written;
  if (Number.isNaN(start)) return undefined;
  const end = (endsAt.includes('T') ? endAfter(written, startOf(endsAt)) : startOf(endsAt)) + start - written;
  const from = new Date(start);
  return {
    subject: cleanName(name),
    dueDate: localDay(from),
    meetingStart: from.toISOString(),
    meetingEnd: end > start ? new Date(end).toISOString() : '',
    meetingTime: allDay ? '' : localClock(from),
    allDay,
    ...(url && { meetingUrl: url }),
  };
}

/** The calendar shows the meeting in the event's place, so what is changed on the event is changed there too. */
export async function followEvent({ table, action, record, previous }: Write, app: Pick<App, 'store' | 'now' | 'use'>): Promise<void> {
  if (table !== tableName('marketing_event') || action !== 'update' || !previous) return;
  const [before, after] = [factsOf(previous), factsOf(record)];
  const changed = Object.entries(after ?? {}).filter(([field, value]) => value !== before?.[field as keyof Activity]);
  if (!changed.length) return;
  for (const { id } of (await app.store.find('activity', { eventId: record.id })).filter(ownOnes(app)))
    await app.store.patch('activity', id, Object.fromEntries(changed));
}

export interface EventMeetings {
  /** A meeting that is there already has followed the event. */
  fromEvent(event: AnyRecord): Promise<EventMeeting | null>;
}

export function make(app: Pick<App, 'store' | 'now' | 'use'>): EventMeetings {
  const { store, now } = app;
  function accountOf(mailId: string): string {
    const { mail } = findMail(store, mailId) ?? {};
    return mail?.companyId || firstText(store.get('contact', mail?.contactId ?? '') ?? {}, 'companyId', 'partnerId');
  }
  return {
    async fromEvent(event) {
      const { id: eventId, venue, sourceEmailId } = asKept(event);
      const [facts, companyId] = [factsOf(event), sourceEmailId ? accountOf(sourceEmailId) : ''];
      const account = accountWith(store, companyId);
      if (!facts || !account) return null;
      const about = { companyId, companyName: account.name };
      const start = Date.parse(facts.meetingStart ?? '');
      const own = (await store.find('activity', { eventId }))[0];
      if (own) return { ...about, activityId: own.id, linked: true };
      // One that was called off, or is a colleague's, leaves the user's own calendar empty.
      const meetings = (await store.find('activity', { companyId })).filter(ownOnes(app));
      const same = meetings.find(
        ({ meetingStart = '', status }) => status !== 'cancelled' && Math.abs(Date.parse(meetingStart) - start) <= 5 * minute,
      );
      if (same) return { ...about, activityId: same.id, linked: true };
      const id = newId('Act-');
      const isPast = start < now();
      await store.put('activity', {
        id,
        cardId: `Card-${id}`,
        activityType: 'meeting',
        status: isPast ? 'done' : 'open',
        ...(isPast && { completedAt: facts.meetingStart }),
        date: new Date(now()).toISOString(),
        source: 'event',
        eventId,
        companyId,
        ...(venue && { notes: `Where: ${venue}` }),
        ...facts,
      });
      return { ...about, activityId: id, created: true };
    },
  };
}
