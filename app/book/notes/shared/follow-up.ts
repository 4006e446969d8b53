import { localDay } from '#book/records/shared/calendar-day.ts';
import { weekdayDate } from './parse/day.ts';

const promise = /follow ?-?up|circle back|check ?back|check in|touch base|reconnect|reach back|next steps?|let'?s connect|reach out/;
const days: { [unit: string]: number } = { day: 1, week: 7, month: 30 };

/** In how many days a note promises to follow up; null when it promises nothing with a time. */
export function _parseFollowupOffsetDays(text: string): number | null {
  const said = text.toLowerCase().replaceAll('’', "'");
  if (!promise.test(said)) return null;
  const after = /in (?:an? )?(?:(\d+) )?(day|week|month)s?\b/.exec(said);
  if (after) return Number(after[1] ?? 1) * (days[after[2] ?? ''] ?? 1);
  if (said.includes('next week')) return 7;
  if (said.includes('next month')) return 30;
  if (/couple (?:of )?weeks/.test(said)) return 14;
  return said.includes('tomorrow') ? 1 : null;
}

const weekdays = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday'];
const anyWeekday = /\b(sunday|monday|tuesday|wednesday|thursday|friday|saturday)s?\b/;
const anyTime = new RegExp(
  `${anyWeekday.source}|\\bin (?:an? )?(?:\\d+ )?(?:day|week|month)|next (?:week|month)|couple (?:of )?weeks|tomorrow`,
);

/** The weekday by which a promise is kept, where it is the first time that the promise names. */
function promisedWeekday(text: string): { weekday: number; nextWeek: boolean } | null {
  const said = text.toLowerCase();
  const sentence = said.slice(Math.max(0, said.search(promise))).split(/[.!?\n]/)[0] ?? '';
  const first = anyTime.exec(sentence)?.[0] ?? '';
  const nextWeek = sentence.includes('next week');
  const named = anyWeekday.exec(promise.test(said) && (nextWeek || anyWeekday.test(first)) ? sentence : '');
  return named && { weekday: weekdays.indexOf(named[1] ?? ''), nextWeek };
}

/** The day, `YYYY-MM-DD`, on which a note written at `from` promises to follow up; null when it names none. */
export function followUpDay(text: string, from: Date): string | null {
  const promised = promisedWeekday(text);
  if (promised) return weekdayDate(from, promised.weekday, promised.nextWeek);
  const offset = _parseFollowupOffsetDays(text);
  return offset === null ? null : localDay(new Date(from.getFullYear(), from.getMonth(), from.getDate() + offset));
}
