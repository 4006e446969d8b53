const bareDay = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/;
const isoTime = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])[T ]\d{2}:\d{2}/i;
const shownDay = /^(0?[1-9]|1[0-2])\/(0?[1-9]|[12]\d|3[01])\/(\d{4})$/;

/** The local day, `YYYY-MM-DD`, of a cell that holds a date; else empty. A plain number never is a date. */
export function _cfDayOf(cell: string): string {
  if (!/^\d+[-/]/.test(cell)) return '';
  if (bareDay.test(cell)) return cell;
  if (isoTime.test(cell)) return dayAt(Date.parse(cell));
  return shownDay.test(cell) ? monthFirst(cell) : '';
}

const dayLength = 86_400_000;
/** By how many days they are after the first of 1970. */
const days = new Map<number, string>();

/** A list asks this of every row, and few of them lie on different days. */
function dayAt(instant: number): string {
  const shown = instant - new Date(instant).getTimezoneOffset() * 60_000;
  const number = Math.floor(shown / dayLength);
  let day = days.get(number);
  if (day === undefined) days.set(number, (day = localDay(new Date(instant))));
  return day;
}

/** Whether a value is a time as records store it. */
export const isTime = (value: unknown): value is string =>
  typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d:\d\d[\d:.]*(?:Z|[+-]\d\d:\d\d)$/.test(value);

/** A stored time as this computer's clock showed it, to the minute; any other value as it is. */
export function onTheClock(value: unknown): unknown {
  const at = isTime(value) && new Date(value);
  return at ? `${localDay(at)} ${at.toTimeString().slice(0, 5)}` : value;
}

/** A day as grids show it: `8/5/2026`. */
export function shownForm(day: string): string {
  const [year, month, date] = day.split('-');
  return `${Number(month)}/${Number(date)}/${year}`;
}

/** Milliseconds, to put dates in order; NaN for what is no date. */
export function instantOf(cell: string): number {
  if (isoTime.test(cell)) return Date.parse(cell);
  const day = _cfDayOf(cell);
  return day ? Date.parse(`${day}T00:00`) : NaN;
}

function monthFirst(text: string): string {
  const [, month, day, year] = /^(\d{1,2})[/-](\d{1,2})[/-](\d{4})$/.exec(text) ?? [];
  return month && day ? `${year}-${month.padStart(2, '0')}-${day.padStart(2, '0')}` : '';
}

export function localDay(time: Date): string {
  if (Number.isNaN(time.getTime())) return '';
  const year = String(time.getFullYear()).padStart(4, '0');
  return `${year}-${String(time.getMonth() + 1).padStart(2, '0')}-${String(time.getDate()).padStart(2, '0')}`;
}

/** The day of a bare day, or of a time on this computer's clock; of any other text its first ten letters. */
export const localDayOf = (written: string): string => _cfDayOf(written) || written.slice(0, 10);

/** The day that another system's date or time is on: the user's own, but midnight in UTC is how many of them keep a bare day. */
export function dayFromOutside(value: unknown): string {
  const text = String(value);
  return (/T00:00(:00(\.0+)?)?(Z|\+00:00)$/.test(text) ? '' : _cfDayOf(text)) || text.slice(0, 10);
}

/** Today on the user's clock. */
export function _zvTodayLocal(): string {
  return localDay(new Date());
}

/** This time of day so many days from a moment, in milliseconds: a day between may have 23 or 25 hours. */
export function inDays(days: number, from: number = Date.now()): number {
  const at = new Date(from);
  return at.setDate(at.getDate() + days);
}

/** When the last so many days began, today among them, in milliseconds: what "the last 7 days" means wherever something is counted. */
export function startOfLast(days: number, now: number): number {
  const today = new Date(now);
  return new Date(today.getFullYear(), today.getMonth(), today.getDate() - days + 1).getTime();
}

/**
 * The moment at which clocks show a time, which is given as if it were UTC. `offsetAt` tells what they are ahead of UTC at a
 * moment. A time that they skip is as long after the change as it would have been: 2:30 is 3:30.
 */
export function momentShown(wall: number, offsetAt: (moment: number) => number): number {
  const guess = wall - offsetAt(wall);
  // Asked twice, for the clocks may change between the first guess and the moment itself.
  const moment = wall - offsetAt(guess);
  return moment === guess || wall - offsetAt(moment) === moment ? moment : Math.max(guess, moment);
}
