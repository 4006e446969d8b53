import { _cfDayOf, instantOf, localDay } from '#book/records/shared/calendar-day.ts';

const wholeDay = new Intl.DateTimeFormat('en-US', { weekday: 'short', month: 'short', day: 'numeric' });
const day = new Intl.DateTimeFormat(undefined, { weekday: 'short', month: 'short', day: 'numeric' });
const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });

/** When a meeting is, in words: "Tomorrow · 2:30 PM"; a bare day, as of an entry for a whole day, has no hour. */
export function meetingWhen(startsAt: string = '', now: Date = new Date()): string {
  const at = new Date(instantOf(startsAt));
  if (Number.isNaN(at.getTime())) return '';
  if (_cfDayOf(startsAt) === startsAt) return wholeDay.format(at);
  const tomorrow = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1);
  const near = new Map([
    [localDay(now), 'Today'],
    [localDay(tomorrow), 'Tomorrow'],
  ]).get(localDay(at));
  return `${near ?? day.format(at)} · ${clock.format(at)}`;
}
