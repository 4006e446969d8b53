import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { type TableName, tableName } from '#core/shared/records.ts';
import { counted } from '#core/shared/counted.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';
import type { RecordCalendar } from '#day/calendar/server/door.ts';
import type { Timed } from '#day/start/server/door.ts';
import type { Showing } from '#packs/homes/shared/home-records.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { isNoticed, isOff } from '../shared/notice.ts';
import type { ShowingDay, Stop } from '../shared/showing-day.ts';
import { endOfDay, usualMins } from '../shared/stops.ts';

const [type, showings] = [tableName('showing_day'), tableName('showing')];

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
      time: isTimed ? _clock(start) : 'Any time',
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

/** The showing days from one date to another, both included, that take place. */
async function daysBetween(from: string, to: string, { store }: App): Promise<ShowingDay[]> {
  const ids: string[] = [];
  await eachInSteps(await store.findLiteSoon(type, ['date', 'status']), (row) => {
    const date = firstText(row, 'date').slice(0, 10);
    if (date >= from && date <= to && !/cancel/i.test(firstText(row, 'status'))) ids.push(row.id);
  });
  return store.findLeanIds(type, ids) as unknown[] as ShowingDay[];
}

const startOf = ({ date = '', time = '', stops = [] }: ShowingDay): number =>
  Date.parse(`${date.slice(0, 10)}T${time || stops[0]?.at || ''}`);

/** On the user's calendar their showing days stand at their hours; one without any takes the whole day. */
export const recordCalendar: RecordCalendar = {
  name: 'Showing days',
  color: '#b45309',
  async read(from, to, app) {
    const days = (await daysBetween(from, to, app)).filter(ownOnes(app));
    return days.map((day) => {
      const [start, end] = [startOf(day), endOfDay(day)];
      const midnight = Date.parse(`${day.date!.slice(0, 10)}T00:00Z`);
      const allDay = Number.isNaN(start);
      const iso = (moment: number): string => (Number.isFinite(moment) ? new Date(moment).toISOString() : '');
      return {
        title: day.name || 'Showing day',
        start: iso(allDay ? midnight : start),
        end: iso(allDay ? midnight + 86_400_000 : end),
        allDay,
        location: '',
        uid: day.id,
        description: '',
        url: '',
        of: { type, id: day.id },
        // Another agent shows the home by themselves.
        takesTime: !day.hosted,
      };
    });
  },
};

/** The tours of a day, for the page that shows it. */
export async function dayEntries(date: string, app: App): Promise<Timed[]> {
  const days = await daysBetween(date, date, app);
  const tours = days.map((day): Shown => {
    const { id, name, stops = [] } = day;
    return {
      ref: { type, id },
      title: name || 'Showing day',
      sub: stops.length ? counted(stops.length, 'home') : '',
      start: startOf(day),
      end: endOfDay({ ...day, date }),
    };
  });
  const stops = days.flatMap((day) => day.stops ?? []);
  return [...tours, ...(await noticed(date, stops, app))].map((one) => entryOf(one, app.now()));
}
