/** Days, times and zones as people and mail programs write them. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { anyMonth, monthsByName, nearestDay, readDay } from '#book/records/shared/read-day.ts';
import { _evZoneOf } from '#outreach/sequences/shared/event-times.ts';
import { timesIn } from './clock-times.ts';
import { _tzNormalize, momentIn } from './time-zones.ts';

export const _EVT_MONTHS: ReadonlyMap<string, number> = monthsByName;
const month = `(?<month>${anyMonth})(?![\\p{L}])\\.?`;
const date = String.raw`(?<date>\d{1,2})(?:st|nd|rd|th|\.|º)?`;
const year = String.raw`(?:,? (?:de )?(?<year>20\d\d))?`;
const dayForms = [
  // "mar. 3 nov." is a Tuesday in November.
  String.raw`(?<![\p{L}])${month} ${date}(?!:?\d|\s?[ap]\.?m\b| (?:${anyMonth})(?![\p{L}]))${year}`,
  // "14.–16. September" begins on the 14th.
  String.raw`(?<![\d.:/])${date}(?: ?[-–] ?\d{1,2}(?:st|nd|rd|th|\.)?)? ?(?:of |de |-)?${month}-?${year}`,
  String.raw`(?<![\d.:/-])(?<whole>\d{4}-\d\d-\d\d|\d{1,2}/\d{1,2}/(?:\d{4}|\d\d)|\d{1,2}\.\d{1,2}\.(?:\d{4}|\d\d))(?![\d/])`,
  // "14.1. um 10 Uhr".
  String.raw`(?<![\d.])(?<date>\d{1,2})\.(?<month>1[0-2]|0?[1-9])\.(?=,|\)| ?(?:um|ab|von|kl)\b| ?\d{1,2}(?::\d\d|\.\d\d| ?uhr)|\s*$)`,
  // Its weekday tells what "Thu 2/4" means.
  String.raw`(?<!\p{L})(?<weekday>mon|tue|wed|thu|fri|sat|sun)[a-z]{0,6}\.?,? (?<one>\d{1,2})/(?<other>\d{1,2})(?![\d/])`,
  // So does a number above twelve, where a time follows.
  rawLines`
    (?<![\d/.,$€£])(?!24/7)(?<one>\d{1,2})/(?<other>\d{1,2})
    (?=,? (?:(?:at|@|from|between|kl\.?) \d|\d{1,2}(?::\d\d)?(?: ?[-–] ?\d{1,2}(?::\d\d)?)? ?[ap]\.?m\b))
  `,
].map((form) => new RegExp(form, 'giu'));

type Groups = { readonly [name: string]: string | undefined };
interface FoundDay {
  /** `YYYY-MM-DD`. */
  day: string;
  at: number;
  /** As it was written. */
  text: string;
}

/** A date without its year is the nearest to come, or one of the last month. */
function withYear(monthNumber: number, date: string, given: string | undefined, now: Date): string {
  return given ? readDay(`${given}-${monthNumber}-${date}`) : nearestDay(monthNumber, Number(date), now, 30);
}

function dayOf({ whole, month: name = '', date: dayOfMonth = '', year: ofYear, weekday, one, other }: Groups, now: Date): string {
  if (whole) return readDay(whole);
  if (!one) return withYear(Number(name) || (_EVT_MONTHS.get(name.toLowerCase()) ?? 0), dayOfMonth, ofYear, now);
  const days = [nearestDay(Number(one), Number(other), now, 30), nearestDay(Number(other), Number(one), now, 30)];
  if (!weekday) return days[0] && days[1] && days[0] !== days[1] ? '' : days[0] || days[1] || '';
  return days.find((day) => day && new Date(`${day}T12:00Z`).toUTCString().toLowerCase().startsWith(weekday.toLowerCase())) ?? '';
}

/** Every day that a text names, in its order. */
export function daysIn(text: string, now: Date): FoundDay[] {
  const found = dayForms.flatMap((form) =>
    [...text.matchAll(form)].flatMap(({ index: at, 0: written, groups = {} }) => {
      const day = dayOf(groups, now);
      return day ? [{ day, at, text: written }] : [];
    }),
  );
  // "14 January 2026" also holds a month with a number after it.
  const isApart = ({ at, text: own }: FoundDay): boolean =>
    !found.some((other) => other.at < at && other.at + other.text.length > at && other.text !== own);
  return found.filter(isApart).toSorted((a, b) => a.at - b.at);
}

/** Cities and countries that mails name, and the system lists under another name. */
const namedElse = [
  ['Kolkata', 'Asia/Kolkata'],
  ['Beijing', 'Asia/Shanghai'],
  ['Kyiv', 'Europe/Kiev'],
  ['UK', 'Europe/London'],
  ['India', 'Asia/Kolkata'],
] as const;
let cities: Map<string, string> | undefined;
const clockBefore = /^.*?(?:\d:\d\d(?:\s?[ap]\.?m\b\.?)?|\d\s?[ap]\.?m\b\.?)\s*/i;

/** The zone whose city a text names, as Outlook, Google and Zoom write beside a time. */
function zoneOfCity(text: string): string {
  cities ??= new Map([
    ...namedElse,
    ...Intl.supportedValuesOf('timeZone').map((zone) => [(zone.split('/').at(-1) ?? '').replaceAll('_', ' '), zone] as const),
  ]);
  const words = text.split(/[,;()\n–-]/).map((word) =>
    word
      .replace(clockBefore, '')
      .replace(/ time\W*$/i, '')
      .trim(),
  );
  return words.map((word) => cities?.get(word)).find(Boolean) ?? '';
}

const longestZone = 60;

/** The zone written beside a time, or by itself, as the system knows it; empty without one. */
export function zoneIn(text: string): string {
  const alone = text.length > longestZone || /\d:\d\d\D/.test(text) ? '' : text.trim();
  return (alone && (_evZoneOf({ timezone: alone }) || _tzNormalize(alone))) || zoneOfCity(text) || namedZone(text);
}

/** As calendars write them out, each in its language. */
const wholeNames: [name: RegExp, zone: string][] = [
  [/\b(?:coordinated universal|greenwich mean) time\b|\/utc$/i, 'UTC'],
  [/mitteleuropäische|d['’]europe centrale|de europa central|dell['’]europa centrale|midden-europese/i, 'Europe/Berlin'],
];
/** As in "GMT-5", and in "14:30:00 +0100"; "14:30 -1500" is when it ends. */
const offsetIn = /(?:\b(?:UTC|GMT)\s?|:\d\d:\d\d(?:\.\d+)?\s?|\d:\d\d\s?(?=\+\d\d))([+−-])(\d{1,2}):?(\d\d)?/;

/** The same where only a zone's own name counts: a city may be where something takes place. */
export function namedZone(text: string): string {
  const named = /(?<![\w/])[A-Z]\w+\/[A-Z]\w+(?:\/\w+)?/.exec(text)?.[0];
  const [, words = ''] = /\b((?:[A-Z][\w.]*\s){1,3}?)(?:(?:Standard|Daylight|Summer)\s)?Time\b/.exec(text) ?? [];
  const [, sign, hours = '', minutes = '00'] = offsetIn.exec(text) ?? [];
  const offset = sign ? `${sign === '+' ? '+' : '-'}${hours.padStart(2, '0')}:${minutes}` : '';
  // An offset alone says nothing of the summer, so it comes last.
  return (
    (named && _tzNormalize(named)) ||
    (words && _tzNormalize(`${words.trim()} Standard Time`)) ||
    wholeNames.find(([name]) => name.test(text))?.[1] ||
    (!offset && _evZoneOf({ when: text })) ||
    _tzNormalize(offset)
  );
}

/** When something takes place, as it was written: `YYYY-MM-DDTHH:MM`. */
export interface WrittenTime {
  startsAt: string;
  /** Empty when none is named. */
  endsAt: string;
  /** The zone written beside it. */
  timezone: string;
}

const otherwise = /(?<!\p{L})(?:or|oder|ou|eller|oppure)(?!\p{L})/iu;

/** Reads such a line as "Wednesday, January 14, 2026 2:00 PM-3:00 PM (UTC-05:00) Eastern Time"; null without a day and a time. */
export function readWhen(line: string, now: Date): WrittenTime | null {
  const days = daysIn(line, now);
  const [first, next] = days;
  if (!first) return null;
  // "Tuesday at two or Wednesday at four" has no end.
  const isChoice = next && otherwise.test(line.slice(first.at + first.text.length, next.at));
  const second = isChoice ? undefined : next;
  const rest = days.reduce((text, one) => text.replace(one.text, ' '.repeat(one.text.length)), line);
  // A day may stand before each of its two times.
  const { start, end } = second
    ? { start: timesIn(rest.slice(0, second.at)).start, end: timesIn(rest.slice(second.at)).start }
    : timesIn(rest);
  if (!start) return null;
  const startsAt = `${first.day}T${start}`;
  const endsAt = end && `${second?.day ?? first.day}T${end}`;
  return { startsAt, endsAt: endsAt > startsAt ? endsAt : '', timezone: zoneIn(rest) };
}

/** When something ends, in epoch milliseconds: a time of day before its start is one after midnight. */
export function endAfter(start: number, end: number): number {
  const day = 86_400_000;
  return end <= start && start - end < day ? end + day : end;
}

/** The moment that a written time means, as ISO: in its zone, else on this computer's clock. Empty for what is no time. */
export function momentOf(written: string, zone: string): string {
  const isWhole = /(?:Z|[+-]\d\d:?\d\d)$/i.test(written) && written.includes('T');
  const wall = Date.parse(isWhole ? written : `${written.length === 10 ? `${written}T00:00` : written}Z`);
  if (Number.isNaN(wall)) return '';
  return new Date(isWhole ? wall : momentIn(zone, wall)).toISOString();
}
