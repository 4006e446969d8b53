/** Days as people write them, in every order and in the languages in which mail comes. */
import { fullYear } from '#core/shared/full-year.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { inOneWidth } from '#core/shared/searched.ts';
import { localDay } from './calendar-day.ts';

export type DayOrder = 'month first' | 'day first';

/** The months in the languages in which mail comes, the short forms that are no other word included. */
const monthNames = [
  'jan january januar januari janvier janv enero ene gennaio janeiro',
  'feb february februar februari février févr fév febrero febbraio fevereiro fev',
  'mar march märz mär mrz mars maart mrt marzo março marts',
  'apr april avril avr abril abr aprile',
  'may mai maj mei mayo maggio maio',
  'jun june juni juin junio giugno giu junho',
  'jul july juli juillet juil julio luglio lug julho',
  'aug august augustus augusti août agosto',
  'sep sept september septembre septiembre settembre setembro',
  'oct october oktober octobre octubre ottobre ott outubro okt',
  'nov november novembre noviembre novembro',
  'dec december dezember desember décembre déc diciembre dicembre dezembro dez dic',
];
const withoutAccents = (names: string): string => names.normalize('NFD').replace(/\p{M}/gu, '');
/** From 1 for January; many people type `fevrier` and `aout`. */
export const monthsByName: ReadonlyMap<string, number> = new Map(
  monthNames.flatMap((names, at) => `${names} ${withoutAccents(names)}`.split(' ').map((name) => [name, at + 1] as const)),
);

/** A pattern of them all, for texts in any case. */
export const anyMonth: string = [...monthsByName.keys()].toSorted((a, b) => b.length - a.length).join('|');

const weekdayNames = [
  'sunday sonntag dimanche domingo domenica zondag söndag søndag',
  'monday montag lundi lunes lunedì maandag måndag mandag',
  'tuesday dienstag mardi martes martedì dinsdag tisdag tirsdag',
  'wednesday mittwoch mercredi miércoles mercoledì woensdag onsdag',
  'thursday donnerstag jeudi jueves giovedì donderdag torsdag',
  'friday freitag vendredi viernes venerdì vrijdag fredag',
  'saturday samstag samedi sábado sabato zaterdag lördag lørdag',
];
/** From 0 for Sunday. */
export const weekdaysByName: ReadonlyMap<string, number> = new Map(
  weekdayNames.flatMap((names, at) => names.split(' ').map((name) => [name, at] as const)),
);

const yearFirst = /^(?<year>\d{4})[-/.年](?<month>\d\d?)[-/.月](?<day>\d\d?)日?$/;
const inWords = [
  /^(?:\p{L}{3,10},? )?(?<month>\p{L}{3,10})\.? (?<day>\d\d?)(?:st|nd|rd|th)?,? (?<year>\d{4})$/iu,
  /^(?:\p{L}{3,10},? )?(?<day>\d\d?)(?:st|nd|rd|th|er|\.|º)?[ -](?:de )?(?<month>\p{L}{3,10})\.?,?[ -](?:de )?(?<year>\d{4}|\d\d)$/iu,
];
const yearLast = /^(\d\d?)([-/.])(\d\d?)\2(\d{4}|\d\d)$/;

/** Four letters tell a month, as in "Octo"; shorter ones may be another word. */
function monthNamed(word: string): number {
  const begun = word.length > 3 && [...monthsByName.keys()].find((name) => name.startsWith(word));
  return monthsByName.get(word) ?? (begun ? monthsByName.get(begun) : undefined) ?? 0;
}

/** Empty for a day that no calendar has. */
function realDay(year = '', month = '', day = ''): string {
  const monthIndex = (Number(month) || monthNamed(month.toLowerCase())) - 1;
  const date = new Date(fullYear(year), monthIndex, Number(day), 12);
  return date.getMonth() === monthIndex ? localDay(date) : '';
}

/** A date without its year is the next such day, or one of the last `daysBack`; empty where no near year has it. */
export function nearestDay(month: number, date: number, now: Date, daysBack: number): string {
  const oldest = localDay(new Date(now.getFullYear(), now.getMonth(), now.getDate() - daysBack));
  const years = [-1, 0, 1].map((away) => String(now.getFullYear() + away));
  return years.map((year) => realDay(year, String(month), String(date))).find((day) => day >= oldest) ?? '';
}

/** "The 30th" is the next one from that day on; in February, that of March. Empty where no month has it. */
export function nextDate(date: number, from: Date): string {
  const days = [0, 1, 2].map((ahead) => new Date(from.getFullYear(), from.getMonth() + ahead, date, 12));
  return localDay(days.find((day) => day.getDate() === date && localDay(day) >= localDay(from)) ?? new Date(Number.NaN));
}

/** The days that `03/04/2027` may mean. */
function readings(text: string): { [Order in DayOrder]: string } {
  const [, first, , second, year] = yearLast.exec(text.trim()) ?? [];
  return { 'month first': year ? realDay(year, first, second) : '', 'day first': year ? realDay(year, second, first) : '' };
}

/**
 * The one reader of days: `2027-01-31`, `1/31/2027`, `31.01.27` and `31 Jan 2027` all give `2027-01-31`; empty for anything
 * else. Where both orders give a day and none is named, it is read as lists show days, but day first when it has points.
 */
export function readDay(typed: string, order?: DayOrder): string {
  const text = inOneWidth(typed).trim();
  const named = [yearFirst, ...inWords].find((form) => form.test(text))?.exec(text)?.groups;
  if (named) return realDay(named['year'], named['month'], named['day']);
  const read = readings(text);
  return read[order ?? (text.includes('.') ? 'day first' : 'month first')] || read['month first'] || read['day first'];
}

const written = new RegExp(
  rawLines`
    \d{4}-\d\d?-\d\d?|\d{4}年\d\d?月\d\d?日|\d\d?([/.-])\d\d?\1(?:\d{4}|\d\d)(?!\d)|\p{L}{3,10}\.? \d\d?(?:st|nd|rd|th)?,? \d{4}|
    \d\d?(?:st|nd|rd|th|er|\.|º)? (?:de )?\p{L}{3,10}\.?,? (?:de )?\d{4}
  `,
  'u',
);
/** The first day that a text names, as in "3/15/2027 by 5 PM"; empty where it names none with its year. */
export const dayWithin = (text: string): string => readDay(text) || readDay(written.exec(text)?.[0] ?? '');

/** Whether a text means another day in each order; with points, the day comes first. */
export function isUnclearDay(text: string): boolean {
  if (text.includes('.')) return false;
  const [one, other] = Object.values(readings(text));
  return Boolean(one && other) && one !== other;
}

/** The order of day and month in a column, where some of its cells show it and none says otherwise. */
export function dayOrderOf(cells: readonly string[]): DayOrder | undefined {
  const shown = new Set<DayOrder>();
  for (const cell of cells) {
    const read = readings(cell);
    if (!read['month first'] !== !read['day first']) shown.add(read['day first'] ? 'day first' : 'month first');
  }
  return shown.size === 1 ? [...shown][0] : undefined;
}
