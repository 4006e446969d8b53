/** A saved event that came with an account's mail is a meeting on that account. */
import type { App } from '#core/server/app.ts';
import { newId } from '#core/shared/records.ts';
import { accountWith } from '#book/companies/server/door.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { localClock } from '../../shared/activity-days.ts';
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

const prefix = /^\s*(?:tentatively accepted|accepted|declined|tentative|updated invitation|invitation|cancell?ed|fwd?|re)\s*:\s*/i;

/** A title without what answers and forwarded copies put before it. */
export function cleanName(title: string): string {
  const whole = title.trim().slice(0, 200);
  let name = whole;
  while (prefix.test(name)) name = name.replace(prefix, '');
  return name.trim() || whole;
}

export interface EventMeetings {
  fromEvent(event: KeptEvent): Promise<EventMeeting | null>;
}

export function make(app: Pick<App, 'store' | 'now' | 'use'>): EventMeetings {
  const { store, now } = app;
  function accountOf(mailId: string): string {
    const mail = store.get('email', mailId) ?? store.get('email_send', mailId);
    return mail?.companyId || firstText(store.get('contact', mail?.contactId ?? '') ?? {}, 'companyId', 'partnerId');
  }
  return {
    async fromEvent({ id: eventId, name, startsAt, endsAt, url, venue, sourceEmailId }) {
      const start = startOf(startsAt);
      const end = endsAt.includes('T') ? endAfter(start, startOf(endsAt)) : startOf(endsAt);
      const companyId = sourceEmailId ? accountOf(sourceEmailId) : '';
      const account = accountWith(store, companyId);
      if (Number.isNaN(start) || !account) return null;
      const about = { companyId, companyName: account.name };
      const [from, allDay] = [new Date(start), !startsAt.includes('T')];
      const facts: Partial<Activity> = {
        subject: cleanName(name),
        dueDate: localDay(from),
        meetingStart: from.toISOString(),
        meetingEnd: end > start ? new Date(end).toISOString() : '',
        meetingTime: allDay ? '' : localClock(from),
        allDay,
        ...(url && { meetingUrl: url }),
      };
      const own = (await store.find('activity', { eventId }))[0];
      if (own) {
        await store.patch('activity', own.id, facts);
        return { ...about, activityId: own.id };
      }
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
        ...(isPast && { completedAt: from.toISOString() }),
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
