import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { EventRecord } from '../shared/event.ts';
import { changeProspects, invitableEvents, type InvitableEvent } from '../shared/invites.ts';
import { eventTypes } from './records.ts';

function asInvitable(event: EventRecord): InvitableEvent {
  const { inviteSeqId = '' } = event;
  const text = (...fields: string[]): string => firstText(event, ...fields);
  const page = !text('unpublishedAt') && text('eventUrl', 'registrationUrl', 'eventToken');
  return {
    id: event.id,
    name: text('name', 'title'),
    date: text('date', 'startsAt'),
    time: text('time'),
    location: text('location', 'venue'),
    published: Boolean(page && inviteSeqId),
    inviteSeqId,
  };
}

/** One without a date is still being planned. */
function isAhead(event: EventRecord, today: string): boolean {
  const lastDay = _cfDayOf(firstText(event, 'endDate', 'endsAt', 'date', 'startsAt', 'eventDate'));
  return !firstText(event, 'archivedAt', 'deletedAt') && (!lastDay || lastDay >= today);
}

export const answerInvites: Answered[] = [
  answer(invitableEvents, { contactId: z.string().optional() }, async ({ contactId = '' }, app) => {
    const tables = await Promise.all(eventTypes(app).map((type) => app.store.find(type)));
    const today = _cfDayOf(new Date(app.now()).toISOString());
    const ahead = (tables.flat() as EventRecord[])
      .filter((event) => isAhead(event, today) && !event.eventProspects?.includes(contactId))
      .map(asInvitable);
    return { ok: true, events: ahead.toSorted((a, b) => (a.date || '9').localeCompare(b.date || '9')) };
  }),
  answer(
    changeProspects,
    { recordId: z.string(), add: z.array(z.string()).optional(), remove: z.array(z.string()).optional() },
    async ({ recordId, add = [], remove = [] }, app) => {
      const type = eventTypes(app).find((one) => app.store.get(one, recordId));
      const event = type && (app.store.get(type, recordId) as EventRecord | null);
      if (!type || !event) return { ok: false, error: 'This event is not on file any more.' };
      const known = add.filter((id) => app.store.get('contact', id));
      const eventProspects = [...new Set([...(event.eventProspects ?? []), ...known])].filter((id) => !remove.includes(id));
      await app.store.patch(type, recordId, { eventProspects } as Partial<AnyRecord>);
      return { ok: true };
    },
  ),
];
