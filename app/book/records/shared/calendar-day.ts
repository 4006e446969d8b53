const bareDay = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/;
const isoTime = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])[T ]\d{2}:\d{2}/;
const shownDay = /^(0?[1-9]|1[0-2])\/(0?[1-9]|[12]\d|3[01])\/(\d{4})$/;

/** The local day, `YYYY-MM-DD`, of a cell that holds a date; else empty. A plain number never is a date. */
export function _cfDayOf(cell: string): string {
  if (!/^\d+[-/]/.test(cell)) return '';
  if (bareDay.test(cell)) return cell;
  if (isoTime.test(cell)) return dayAt(Date.parse(cell));
  return shownDay.test(cell) ? monthFirst(cell) : '';
}

const quarterHour = 900_000;
const days = new Map<number, string>();

/** A list asks this of every row; no day begins within a quarter of an hour, so few different answers are worked out. */
function dayAt(instant: number): string {
  const quarter = Math.floor(instant / quarterHour);
  let day = days.get(quarter);
  if (day === undefined) {
    if (days.size > 200_000) days.clear();
    days.set(quarter, (day = localDay(new Date(instant))));
  }
  return day;
}

/** The day a person means by a typed date, or empty text. */
export function _cfDayIn(typed: string): string {
  const text = typed.trim();
  if (!text || /^\d{4}-\d{2}-\d{2}$/.test(text)) return text;
  if (/^\d{4}(-\d{2})?$/.test(text)) return `${text}-01-01`.slice(0, 10);
  return monthFirst(text) || localDay(new Date(text));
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
