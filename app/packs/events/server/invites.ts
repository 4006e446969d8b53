import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { daysOf } from '#day/calendar/shared/event-clock.ts';
import { isCalledOff, type EventRecord } from '../shared/event.ts';
import { invitableEvents, type InvitableEvent } from '#outreach/sequences/shared/invitable-events.ts';
import { eventTypes } from './records.ts';

function asInvitable({ store }: App, event: EventRecord): InvitableEvent {
  const text = (...fields: string[]): string => firstText(event, ...fields);
  const page = !text('unpublishedAt') && text('eventUrl', 'registrationUrl', 'eventToken');
  return {
    id: event.id,
    name: text('name', 'title'),
    date: daysOf(event)?.first ?? text('date', 'when', 'startsAt'),
    time: text('time'),
    location: text('location', 'venue'),
    published: Boolean(page),
    // Invites that were deleted among the sequences are made again.
    inviteSeqId: store.get('sequence', event.inviteSeqId ?? '')?.id ?? '',
  };
}

/** One without a date is still being planned. */
function isAhead(event: EventRecord, today: string): boolean {
  const dayIn = (...fields: string[]): string => _cfDayOf(firstText(event, ...fields));
  const lastDay = dayIn('endDate', 'endsAt') || daysOf(event)?.last || dayIn('startsAt', 'eventDate');
  return !isCalledOff(event) && !firstText(event, 'archivedAt', 'deletedAt') && (!lastDay || lastDay >= today);
}

export const answerInvites: Answered[] = [
  answer(invitableEvents, { contactId: z.string().optional() }, async ({ contactId = '' }, app) => {
    const tables = await Promise.all(eventTypes(app).map((type) => app.store.find(type)));
    const today = _cfDayOf(new Date(app.now()).toISOString());
    const registered = new Set((contactId ? await app.store.find('lead', { contactId }) : []).map(({ eventId }) => eventId));
    const isAsked = ({ id, eventProspects = [], _invited = [] }: EventRecord): boolean =>
      registered.has(id) || eventProspects.includes(contactId) || _invited.includes(contactId);
    const ahead = (tables.flat() as EventRecord[])
      .filter((event) => isAhead(event, today) && !isAsked(event))
      .map((event) => asInvitable(app, event));
    return { ok: true, events: ahead.toSorted((a, b) => (a.date || '9').localeCompare(b.date || '9')) };
  }),
];
