import { _cfDayOf, instantOf, localDay } from '#book/records/shared/calendar-day.ts';
import { localFormat } from '#book/records/shared/local-format.ts';

const wholeDay = localFormat('en-US', { weekday: 'short', month: 'short', day: 'numeric' });
const day = localFormat(undefined, { weekday: 'short', month: 'short', day: 'numeric' });
const clock = localFormat(undefined, { hour: 'numeric', minute: '2-digit' });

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
