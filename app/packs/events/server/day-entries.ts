/** The events of a day, for the page that shows it. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { type AnyRecord, tableName, type TableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { dayWithin } from '#book/records/shared/read-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';
import { _evStartHM } from '#outreach/sequences/shared/event-times.ts';
import { dayMs } from '#outreach/sequences/shared/schedule.ts';
import type { Timed } from '#day/start/server/door.ts';
import type { RecordCalendar } from '#day/calendar/server/door.ts';
import { _evDateOf, _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { isCalledOff } from '../shared/event.ts';

const dateFields = ['date', 'when', 'start_date', 'startDate'];

/** The types whose records are events, each with the field that holds its day where that has a name of its own. */
function eventTypes({ use }: App): Map<TableName, string | undefined> {
  const types = new Map<TableName, string | undefined>(['marketing_event', 'event'].map((type) => [tableName(type), undefined]));
  for (const [type, { capabilities, fields = [], fieldTypes = {} }] of use(customTypes).all())
    if (capabilities?.includes('event'))
      types.set(
        tableName(type),
        fields.find((field) => fieldTypes[field] === 'date'),
      );
  return types;
}

function entryOf(type: TableName, event: AnyRecord, kind: string, now: number): Timed {
  const { startsAt, meetMins } = _evWindowMs(event);
  const hasHour = _evStartHM(event) !== null;
  const ends = meetMins ? ` – ${_clock(startsAt + meetMins * 60_000)}` : '';
  return {
    start: hasHour ? startsAt : Infinity,
    entry: {
      of: 'events',
      kind,
      time: hasHour ? `${_clock(startsAt)}${ends}` : firstText(event, 'time', 'startTime') || 'Any time',
      title: displayName(type, event) || kind,
      sub: firstText(event, 'location', 'address', 'listing'),
      ref: { type, id: event.id },
      ...(hasHour && startsAt + (meetMins || 120) * 60_000 < now && { past: true }),
    },
  };
}

interface Held {
  type: TableName;
  /** What the user calls such a record. */
  kind: string;
  day: string;
  event: AnyRecord;
}

/** What takes place from one day to another, both included. An event that became a meeting of the user's is that meeting. */
async function heldBetween(from: string, to: string, app: App): Promise<Held[]> {
  const found: Held[] = [];
  const isOwn = ownOnes(app);
  for (const [type, own] of eventTypes(app)) {
    const days = new Map<string, string>();
    await eachInSteps(await app.store.findLiteSoon(type, [...dateFields, 'status', ...(own ? [own] : [])]), (row) => {
      const date = _evDateOf(row);
      const day = date ? localDay(date) : own && dayWithin(firstText(row, own));
      if (day && day >= from && day <= to && !isCalledOff(row)) days.set(row.id, day);
    });
    const kind = singularLabel(type, app.use(customTypes).all().get(type));
    for (const event of app.store.findLeanIds(type, [...days.keys()])) {
      if ((await app.store.find('activity', { eventId: event.id })).some(isOwn)) continue;
      const day = days.get(event.id) ?? from;
      found.push({ type, kind, day, event: { date: day, ...(event as AnyRecord) } });
    }
  }
  return found;
}

/** A day before or after, whatever the zone. */
const dayBeside = (date: string, days: number): string => new Date(Date.parse(date) + days * dayMs).toISOString().slice(0, 10);

/** An event elsewhere may begin on another day here than on its own clock. */
export async function dayEntries(date: string, app: App): Promise<Timed[]> {
  const near = await heldBetween(dayBeside(date, -1), dayBeside(date, 1), app);
  const dayHere = ({ day, event }: Held): string => (_evStartHM(event) ? localDay(new Date(_evWindowMs(event).startsAt)) : day);
  return near.filter((one) => dayHere(one) === date).map(({ type, event, kind }) => entryOf(type, event, kind, app.now()));
}

const midnight = (day: string): string => `${day}T00:00:00.000Z`;

/** On the user's calendar an event stands at its own hours; one without any, or of several days, takes whole days. */
export const recordCalendar: RecordCalendar = {
  name: 'Events',
  color: '#0d9488',
  async read(from, to, app) {
    const isOwn = ownOnes(app);
    return (await heldBetween(from, to, app)).map(({ type, event, day, kind }) => {
      const { startsAt, meetMins } = _evWindowMs(event);
      const last = dayWithin(firstText(event, 'endDate')) || day;
      const allDay = _evStartHM(event) === null || last > day;
      const iso = (ms: number): string => new Date(ms).toISOString();
      return {
        title: displayName(type, event) || kind,
        start: allDay ? midnight(day) : iso(startsAt),
        end: allDay ? iso(Date.parse(midnight(last > day ? last : day)) + dayMs) : meetMins ? iso(startsAt + meetMins * 60_000) : '',
        allDay,
        location: firstText(event, 'location', 'address', 'listing'),
        uid: event.id,
        description: '',
        url: '',
        of: { type, id: event.id },
        // A colleague holds theirs without the user.
        takesTime: isOwn(event),
      };
    });
  },
};
