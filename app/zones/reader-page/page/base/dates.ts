// Dates in the reader's own locale; empty where a value can't be read.

/** A bare date is read as local noon, so that no time zone moves it to another day. */
function written(text: string | undefined, format: Intl.DateTimeFormat): string {
  const time = Date.parse(text?.length === 10 ? `${text}T12:00` : (text ?? ''));
  return Number.isNaN(time) ? '' : format.format(time);
}

function inForm(options: Intl.DateTimeFormatOptions): (text: string | undefined) => string {
  const format = new Intl.DateTimeFormat(undefined, options);
  return (text) => written(text, format);
}

type Writer = ReturnType<typeof inForm>;
export const fullDay: Writer = inForm({ month: 'short', day: 'numeric', year: 'numeric' });
const dayOfThisYear = inForm({ month: 'short', day: 'numeric' });
const yearOf = inForm({ year: 'numeric' });
/** With its year where that is another one: a call of last March is none of the next. */
export const monthAndDay: Writer = (text) => (yearOf(text) === yearOf(nowText()) ? dayOfThisYear : fullDay)(text);
export const monthOfYear: Writer = inForm({ month: 'short', year: 'numeric' });
export const weekDay: Writer = inForm({ weekday: 'long', month: 'short', day: 'numeric' });
const hourAndMinute = inForm({ hour: 'numeric', minute: '2-digit' });
/** No line ends before its "PM". */
export const timeOfDay: Writer = (text) => hourAndMinute(text).replace(' ', '\u00a0');
export const dayAndTime: Writer = inForm({ dateStyle: 'medium', timeStyle: 'short' });
export const _fmtDate: Writer = inForm({});

export const nowText = (): string => new Date().toISOString();
