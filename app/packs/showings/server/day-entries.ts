import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { type TableName, tableName } from '#core/shared/records.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { Timed } from '#day/start/server/door.ts';
import type { Showing } from '#packs/homes/shared/home-records.ts';
import { isNoticed, isOff } from '../shared/notice.ts';
import type { ShowingDay, Stop } from '../shared/showing-day.ts';
import { endOfDay, usualMins } from '../shared/stops.ts';

const [type, showings] = [tableName('showing_day'), tableName('showing')];
const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });

interface Shown {
  ref: { type: TableName; id: string };
  title: string;
  sub: string;
  /** From the first home's time to the end of the last. */
  start: number;
  end: number;
}
function entryOf({ start, end, ...about }: Shown, now: number): Timed {
  const isTimed = !Number.isNaN(start);
  return {
    start: isTimed ? start : Infinity,
    entry: {
      of: 'events',
      kind: 'Showings',
      time: isTimed ? clock.format(start) : 'Any time',
      ...about,
      ...(isTimed && Math.max(start, end) < now && { past: true }),
    },
  };
}

/** What other agents booked through the service that mails of it, where no day of the user's holds it. */
async function noticed(date: string, stops: readonly Stop[], { store }: App): Promise<Shown[]> {
  const fields = ['showingDate', 'showingTime', 'showingStatus', 'noticeAt', 'showingDayId', 'name', 'listingId'] as const;
  const found: Shown[] = [];
  await eachInSteps(await store.findLiteSoon('showing', fields), (row) => {
    const one = row as Showing;
    const { id, name = '', listingId, showingTime = '', showingStatus = '' } = one;
    const isPlanned = stops.some((stop) => stop.listingId === listingId && stop.at === showingTime);
    if (one.showingDate !== date || !isNoticed(one) || isOff(one) || isPlanned) return;
    const start = Date.parse(`${date}T${showingTime}`);
    found.push({ ref: { type: showings, id }, title: name, sub: showingStatus, start, end: start + usualMins * 60_000 });
  });
  return found;
}

/** The tours of a day, for the page that shows it. */
export async function dayEntries(date: string, app: App): Promise<Timed[]> {
  const { store, now } = app;
  const ids: string[] = [];
  await eachInSteps(await store.findLiteSoon(type, ['date', 'status']), (row) => {
    if (firstText(row, 'date').slice(0, 10) === date && !/cancel/i.test(firstText(row, 'status'))) ids.push(row.id);
  });
  const days = store.findLeanIds(type, ids) as unknown[] as ShowingDay[];
  const tours = days.map((day): Shown => {
    const { id, name, time = '', stops = [] } = day;
    return {
      ref: { type, id },
      title: name || 'Showing day',
      sub: stops.length ? counted(stops.length, 'home') : '',
      start: Date.parse(`${date}T${time || stops[0]?.at || ''}`),
      end: endOfDay({ ...day, date }),
    };
  });
  const stops = days.flatMap((day) => day.stops ?? []);
  return [...tours, ...(await noticed(date, stops, app))].map((one) => entryOf(one, now()));
}
