import { plainValue } from '#ai/models/shared/answer-object.ts';
import type { Activity } from '#book/notes/shared/activity.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { text } from '#book/records/shared/first-text.ts';
import { _oppDate, dayInWords } from './deal-update.ts';

/** Who says "Jan 5" in December means the one to come. Empty where no day is named. */
export function dueDay(given: string, now: Date): string | null {
  const written = text(plainValue('date', given));
  const day = _oppDate(written, now) ?? dayInWords(written, now);
  if (!day || day >= localDay(now) || /\d{4}/.test(written)) return day;
  return _oppDate(written, new Date(now.getFullYear() + 1, 0, 1));
}

/** What gives a task or a meeting another time; nothing for words that name none. A meeting stays as long as it was. */
export function movedTo({ meetingStart, meetingEnd }: Activity, field: string, written: string, now: Date): Partial<Activity> | undefined {
  if (field === 'dueDate') {
    const dueDate = dueDay(written, now);
    return dueDate ? { dueDate } : undefined;
  }
  const before = new Date(meetingStart ?? now);
  const at = [written, `${localDay(before)} ${written}`].map((one) => new Date(one)).find((one) => !Number.isNaN(one.getTime()));
  if (!at || !/\d:\d\d/.test(written)) return undefined;
  if (field === 'meetingEnd') return at > before ? { meetingEnd: at.toISOString() } : undefined;
  const length = Date.parse(meetingEnd ?? '') - before.getTime();
  const end = length > 0 && { meetingEnd: new Date(at.getTime() + length).toISOString() };
  return { meetingStart: at.toISOString(), dueDate: localDay(at), ...end };
}
