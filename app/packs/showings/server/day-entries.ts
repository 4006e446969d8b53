import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName } from '#core/shared/records.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Timed } from '#day/start/server/door.ts';
import type { ShowingDay } from '../shared/showing-day.ts';
import { usualMins } from '../shared/stops.ts';

const type = tableName('showing_day');
const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });

/** The tours of a day, for the page that shows it. */
export async function dayEntries(date: string, { store, now }: App): Promise<Timed[]> {
  const ids: string[] = [];
  await eachInSteps(await store.findLiteSoon(type, ['date', 'status']), (row) => {
    if (firstText(row, 'date').slice(0, 10) === date && !/cancel/i.test(firstText(row, 'status'))) ids.push(row.id);
  });
  return (store.findLeanIds(type, ids) as unknown[] as ShowingDay[]).map(({ id, name, time = '', stops = [] }) => {
    const start = Date.parse(`${date}T${time || stops[0]?.at || ''}`);
    const isTimed = !Number.isNaN(start);
    const ends = stops.map(({ at, mins = usualMins }) => Date.parse(`${date}T${at || time}`) + mins * 60_000);
    return {
      start: isTimed ? start : Infinity,
      entry: {
        of: 'events',
        kind: 'Showings',
        time: isTimed ? clock.format(start) : 'Any time',
        title: name || 'Showing day',
        sub: stops.length ? counted(stops.length, 'home') : '',
        ref: { type, id },
        ...(isTimed && Math.max(start, ...ends) < now() && { past: true }),
      },
    };
  });
}
