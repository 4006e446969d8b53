import type { Store } from '#core/server/store.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { daysOf } from '#day/calendar/shared/activity-days.ts';
import { typeLabel } from '#day/calendar/shared/activity-types.ts';
import { firstText, type Fields } from '../../shared/first-text.ts';
import { contentLines, escapeText, fileName, openAddress, product, type BuiltFile } from './content-lines.ts';

const minute = 60_000;

/** The calendar event of an activity; nothing for one that is not there or has no readable start. */
export function _icsFor(store: Store, id: string): BuiltFile | undefined {
  const activity = store.get('activity', id) as Fields | null;
  const start = activity && readTime(activity, 'meetingStart', 'dueDate', 'date');
  if (!activity || !start) return undefined;
  const account = accountWith(store, firstText(activity, 'companyId'))?.name;
  const subject = firstText(activity, 'subject') || typeLabel(firstText(activity, 'activityType') || 'meeting');
  const address = openAddress('activity', id);
  const description = [firstText(activity, 'notes'), account && `Account: ${account}`, `Open in zovira: ${address}`];
  const text = contentLines([
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    product,
    'METHOD:PUBLISH',
    'BEGIN:VEVENT',
    `UID:${escapeText(id)}@zovira`,
    `DTSTAMP:${utc(Date.now())}`,
    ...when(activity, start),
    `SUMMARY:${escapeText(account ? `${subject} — ${account}` : subject)}`,
    `DESCRIPTION:${escapeText(description.filter(Boolean).join('\n'))}`,
    `URL:${address}`,
    `STATUS:${activity['status'] === 'cancelled' ? 'CANCELLED' : 'CONFIRMED'}`,
    'END:VEVENT',
    'END:VCALENDAR',
  ]);
  return { text, filename: fileName(firstText(activity, 'subject'), 'meeting', '.ics'), mime: 'text/calendar' };
}

function readTime(activity: Fields, ...fields: string[]): number | undefined {
  return Date.parse(firstText(activity, ...fields)) || undefined;
}

function endOf(activity: Fields, start: number): number {
  const end = readTime(activity, 'meetingEnd') ?? 0;
  const minutes = Math.max(15, parseInt(firstText(activity, 'meetingDurationMin'), 10) || 30);
  return end > start ? end : start + minutes * minute;
}

/** What is due on a day without an hour is on that day, wherever its reader lives. */
function when(activity: Fields, start: number): string[] {
  const { dateKey, endKey } = daysOf(activity);
  const day = activity['allDay'] ? dateKey : firstText(activity, 'meetingStart', 'dueDate', 'date');
  if (!/^\d{4}-\d{2}-\d{2}$/.test(day)) return [`DTSTART:${utc(start)}`, `DTEND:${utc(endOf(activity, start))}`];
  const dates = [Date.parse(day), Date.parse(endKey || day) + 1440 * minute].map((time) => utc(time).slice(0, 8));
  return [`DTSTART;VALUE=DATE:${dates[0]}`, `DTEND;VALUE=DATE:${dates[1]}`];
}

function utc(time: number): string {
  return new Date(time).toISOString().replace(/[-:]|\.\d+/g, '');
}
