import { type DateTime, dayMs, dayOf, parseDT } from './date-time.ts';
import { pairsOf } from './lines.ts';

/** How a series repeats. Weekdays count from Sunday, which is 0. */
export interface Rule {
  freq: string;
  interval: number;
  count: number | undefined;
  until: DateTime | undefined;
  /** `n` is which of the month's such weekdays: 0 each, -1 the last. */
  byday: { n: number; wd: number }[];
  bymonthday: number[];
  bymonth: number[];
  bysetpos: number;
  byhour: number | undefined;
  byminute: number | undefined;
  wkst: number;
}

const weekdays = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA'];
const whole = (text = ''): number => Number.parseInt(text, 10) || 0;
const wholeIfAny = (text: string | undefined): number | undefined => (text === undefined ? undefined : whole(text));
const wholes = (text = ''): number[] => text.split(',').map(whole).filter(Boolean);

function weekdayItem(text: string): Rule['byday'] {
  const [, n, code = ''] = /^([+-]?\d+)?([A-Z]{2})$/.exec(text.trim()) ?? [];
  return weekdays.includes(code) ? [{ n: whole(n), wd: weekdays.indexOf(code) }] : [];
}

export function parseRule(value: string): Rule {
  const given = pairsOf(value.toUpperCase().split(';'));
  return {
    freq: given['FREQ'] ?? '',
    interval: Math.max(1, whole(given['INTERVAL'])),
    count: wholeIfAny(given['COUNT']),
    until: parseDT(given['UNTIL'] ?? ''),
    byday: (given['BYDAY'] ?? '').split(',').flatMap(weekdayItem),
    bymonthday: wholes(given['BYMONTHDAY']),
    bymonth: wholes(given['BYMONTH']),
    bysetpos: whole(given['BYSETPOS']),
    byhour: wholeIfAny(given['BYHOUR']),
    byminute: wholeIfAny(given['BYMINUTE']),
    wkst: weekdayItem(given['WKST'] ?? '')[0]?.wd ?? 1,
  };
}

/** Series that repeat by the hour or faster are no meetings. */
export const isFollowed = ({ freq }: Rule): boolean => ['DAILY', 'WEEKLY', 'MONTHLY', 'YEARLY'].includes(freq);

const weekdayOf = (day: number): number => new Date(day).getUTCDay();
const lengthOfMonth = (date: Date): number => new Date(Date.UTC(date.getUTCFullYear(), date.getUTCMonth() + 1, 0)).getUTCDate();

function daysOfMonth(year: number, month: number): number[] {
  const first = Date.UTC(year, month - 1, 1);
  return Array.from({ length: lengthOfMonth(new Date(first)) }, (_, at) => first + at * dayMs);
}

export const weekStartMs = (day: number, wkst: number): number => day - ((weekdayOf(day) - wkst + 7) % 7) * dayMs;
/** Which of its month's such weekdays a day is. */
export const nthOfMonth = (day: number): number => Math.ceil(new Date(day).getUTCDate() / 7);
/** Whether no such weekday follows in its month. */
export const isLastOfMonth = (day: number): boolean => nthOfMonth(day + 7 * dayMs) === 1;

/** Whether a rule names the day within its month; one that names none means the day on which the series began. */
function isNamed({ bymonthday, byday }: Rule, start: DateTime, day: number): boolean {
  const date = new Date(day);
  const d = date.getUTCDate();
  if (!bymonthday.length && !byday.length) return d === start.d;
  const isNth = (n: number): boolean =>
    n >= 0
      ? n === 0 || n === nthOfMonth(day)
      : n >= -5 && isLastOfMonth(day - (n + 1) * 7 * dayMs) && d - (n + 1) * 7 <= lengthOfMonth(date);
  return (
    (!bymonthday.length || bymonthday.includes(d) || bymonthday.includes(d - lengthOfMonth(date) - 1)) &&
    (!byday.length || byday.some(({ n, wd }) => wd === date.getUTCDay() && isNth(n)))
  );
}

/** The day that each rule picked last: a series is walked day by day, and every day of a month asks for the same one. */
const picks = new WeakMap<Rule, { of: string; day: number | undefined }>();

/** A position picks one of all the days that are named in these months, as in "the last weekday". */
function isPicked(rule: Rule, start: DateTime, day: number, months: readonly number[]): boolean {
  if (!isNamed(rule, start, day)) return false;
  if (!rule.bysetpos) return true;
  const year = new Date(day).getUTCFullYear();
  const of = `${year} ${months.join()}`;
  const last = picks.get(rule);
  if (last?.of === of) return last.day === day;
  const named = months.flatMap((month) => daysOfMonth(year, month)).filter((one) => isNamed(rule, start, one));
  const picked = named.at(rule.bysetpos > 0 ? rule.bysetpos - 1 : rule.bysetpos);
  picks.set(rule, { of, day: picked });
  return picked === day;
}

/** Whether a series that began at `start` falls on a day, its end aside. */
export function matches(rule: Rule, start: DateTime, day: number): boolean {
  const { freq, interval, byday, bymonth, wkst } = rule;
  const [first, date] = [dayOf(start), new Date(day)];
  if (day < first) return false;
  const [years, month] = [date.getUTCFullYear() - start.y, date.getUTCMonth() + 1];
  const isWeekday = byday.some(({ wd }) => wd === date.getUTCDay());
  switch (freq) {
    case 'DAILY':
      return ((day - first) / dayMs) % interval === 0 && (!byday.length || isWeekday) && (!bymonth.length || bymonth.includes(month));
    case 'WEEKLY': {
      const weeks = (weekStartMs(day, wkst) - weekStartMs(first, wkst)) / (7 * dayMs);
      return weeks % interval === 0 && (byday.length ? isWeekday : date.getUTCDay() === weekdayOf(first));
    }
    case 'MONTHLY':
      return (years * 12 + month - start.m) % interval === 0 && isPicked(rule, start, day, [month]);
    case 'YEARLY': {
      const months = bymonth.length ? bymonth.toSorted((a, b) => a - b) : [start.m];
      return years % interval === 0 && months.includes(month) && isPicked(rule, start, day, months);
    }
    default:
      return false;
  }
}

/** The day of a year on which a zone's rule changes the clocks. */
export function ruleDate(year: number, { bymonth: [month = 1], bymonthday, byday }: Rule): number {
  if (bymonthday[0] && !byday.length) return Date.UTC(year, month - 1, bymonthday[0]);
  const { n, wd } = byday[0] ?? { n: 1, wd: 0 };
  const days = daysOfMonth(year, month).filter((day, at) => weekdayOf(day) === wd && (!bymonthday.length || bymonthday.includes(at + 1)));
  return days.at(n < 0 ? n : Math.min(n || 1, days.length) - 1) ?? Number.NaN;
}
