/** When the user could meet: what takes their time, and the hours that are offered around it. */
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { tableName } from '#core/shared/records.ts';
import { text } from '#book/records/shared/first-text.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import { busyTimes } from '#day/calendar/shared/activity-routes.ts';
import { ownOnes } from '#team/sync/server/door.ts';
import { dayFrom, HOUR, isWorkday } from '../../shared/days.ts';

const workingHours = [9, 17] as const;
/** The hours that are offered, the best first. */
const hours = [10, 14, 11, 15, 13, 9, 16];
const mostOffers = 3;

export interface Request {
  minutes?: number;
  proposed?: { date: string; time: string }[];
  from?: string;
  to?: string;
  /** `morning` or `afternoon`, where that suits them. */
  part?: string;
}
export type Busy = readonly [start: number, end: number];
export interface Plan {
  offers: number[];
  minutes: number;
  /** The time that they named: the one accepted, else the first. */
  theirs: number | undefined;
}

const isDay = (day = ''): boolean => /^\d{4}-\d\d-\d\d$/.test(day) && !Number.isNaN(Date.parse(day));
export const startOf = (day: string, time: string): number =>
  isDay(day) && /^\d\d?:\d\d$/.test(time) ? Date.parse(`${day}T${time.padStart(5, '0')}`) : NaN;
export const daysAfter = (time: number, first: number, count: number): string[] =>
  Array.from({ length: count }, (_, at) => dayFrom(time, first + at));

export const isTaken = (busy: readonly Busy[], start: number, end: number): boolean => busy.some(([a, b]) => a < end && b > start);

export function plan({ minutes: asked, proposed = [], from = '', to = '', part = '' }: Request, busy: readonly Busy[], now: number): Plan {
  const minutes = Math.min(90, Math.max(15, asked || 30));
  function fits(start: number): boolean {
    const [day, end] = [dayFrom(start), start + minutes * 60_000];
    const [opens = 0, closes = 0] = workingHours.map((hour) => startOf(day, `${hour}:00`));
    return start >= now + 2 * HOUR && isWorkday(day) && start >= opens && end <= closes && !isTaken(busy, start, end);
  }
  const theirs = proposed.map(({ date, time }) => startOf(date, time)).filter(Number.isFinite);
  const accepted = theirs.find(fits);
  if (accepted) return { offers: [accepted], minutes, theirs: accepted };

  const range = isDay(from) ? daysAfter(startOf(from, '12:00'), 0, 10).filter((day) => day <= (to > from ? to : from)) : [];
  const named = proposed.length ? proposed.map(({ date }) => date).filter(isDay) : range;
  const days = new Set([...named, ...daysAfter(now, 1, 20).filter(isWorkday).slice(0, 10)]);
  // Who asked for the afternoon is not offered the morning.
  const near = theirs[0] ? new Date(theirs[0]).getHours() : { morning: 10, afternoon: 14 }[part];
  const inOrder = near === undefined ? hours : hours.toSorted((a, b) => Math.abs(a - near) - Math.abs(b - near));
  const offers = [...days].flatMap((day) => inOrder.map((hour) => startOf(day, `${hour}:00`)).find(fits) ?? []);
  return { offers: offers.slice(0, mostOffers), minutes, theirs: theirs[0] };
}

/** What stands on the user's calendars and in their log; `unread` are the calendars that could not be read, each with the reason. */
export async function busyOnCalendars(app: App, now: number): Promise<{ busy: Busy[]; unread: string[] }> {
  const busy: Busy[] = [];
  function add(from: unknown, to: unknown): void {
    const start = Date.parse(text(from));
    const end = Date.parse(text(to)) > start ? Date.parse(text(to)) : start + HOUR;
    if (end > now) busy.push([start, end]);
  }
  // The user's whole calendar counts, also in a run for one account.
  await eachInSteps(await app.store.findLiteSoon(tableName('meeting'), ['startsAt', 'endsAt', 'doneAt']), (meeting) => {
    if (!meeting.doneAt) add(meeting.startsAt, meeting.endsAt);
  });
  const [isOwn, fields] = [
    ownOnes(app),
    ['meetingStart', 'meetingEnd', 'allDay', 'dueDate', 'endDate', 'status', 'syncedFromInstall'] as const,
  ];
  await eachInSteps(await app.store.findLiteSoon('activity', fields), (one) => {
    if (!one.meetingStart || one.status === 'cancelled' || !isOwn(one)) return;
    const { dateKey, endKey } = daysOf(one);
    // A whole day is that of the user's calendar, though its times are those of UTC.
    if (one.allDay && dateKey) add(`${dateKey}T00:00`, `${endKey || dateKey}T24:00`);
    else add(one.meetingStart, one.meetingEnd);
  });
  const calendars = app.answers(busyTimes) ? await app.api(busyTimes, { from: dayFrom(now), to: dayFrom(now, 60) }) : undefined;
  for (const { start, end, free } of calendars?.ok ? calendars.events : []) if (!free) add(start, end);
  return { busy, unread: calendars?.ok ? calendars.errors : [] };
}
