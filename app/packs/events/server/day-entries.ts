/** The events of a day, for the page that shows it. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { type AnyRecord, tableName, type TableName } from '#core/shared/records.ts';
import { customTypes } from '#book/records/server/door.ts';
import { localDay, readDay } from '#book/records/shared/calendar-day.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { singularLabel } from '#book/records/shared/type-label.ts';
import { _evStartHM } from '#outreach/sequences/shared/event-times.ts';
import type { Timed } from '#day/start/server/door.ts';
import { _evDateOf, _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { isCalledOff } from '../shared/event.ts';

const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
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
  const ends = meetMins ? ` – ${clock.format(startsAt + meetMins * 60_000)}` : '';
  return {
    start: hasHour ? startsAt : Infinity,
    entry: {
      of: 'events',
      kind,
      time: hasHour ? `${clock.format(startsAt)}${ends}` : firstText(event, 'time', 'startTime') || 'Any time',
      title: displayName(type, event) || kind,
      sub: firstText(event, 'location', 'address', 'listing'),
      ref: { type, id: event.id },
      ...(hasHour && startsAt + (meetMins || 120) * 60_000 < now && { past: true }),
    },
  };
}

export async function dayEntries(date: string, app: App): Promise<Timed[]> {
  const found: Timed[] = [];
  for (const [type, own] of eventTypes(app)) {
    const ids: string[] = [];
    await eachInSteps(await app.store.findLiteSoon(type, [...dateFields, 'status', ...(own ? [own] : [])]), (row) => {
      const day = _evDateOf(row);
      const on = day ? localDay(day) : own && readDay(firstText(row, own).slice(0, 10));
      if (on === date && !isCalledOff(row)) ids.push(row.id);
    });
    const kind = singularLabel(type, app.use(customTypes).all().get(type));
    for (const event of app.store.findLeanIds(type, ids)) found.push(entryOf(type, { date, ...(event as AnyRecord) }, kind, app.now()));
  }
  return found;
}
