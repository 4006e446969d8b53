import { inOneWidth } from '#core/shared/searched.ts';
import { readDay, type DayOrder } from './read-day.ts';
import { guessFormat, isFieldFormat, readAmount, type DecimalMark, type FieldFormat } from './field-format.ts';
import { amountInWords, countInWords, monthsIn } from './typed-number.ts';

/** The kinds of value that are read when they come in, whichever way, and never stored as they were typed. */
export type ValueKind = FieldFormat | 'date';

/** Of a deal: its quotes multiply by it. */
const term = 'termMonths';

/** By the type that a field is declared with, else by its name. */
export function valueKindOf(field: string, declared = ''): ValueKind | undefined {
  if (isFieldFormat(declared) || declared === 'date') return declared;
  if (declared) return undefined;
  if (field === term) return 'number';
  return /(?:^|[ _])date$/i.test(field) || /[a-z\d]Date$/.test(field) ? 'date' : guessFormat(field);
}

/** How a column of a file writes its values. */
export interface Notation {
  mark?: DecimalMark | undefined;
  order?: DayOrder | undefined;
}

/** Nobody knows these exactly, and nothing adds them up: `51-200` and `$10M+` are kept as they are. */
const estimate = /(?:revenue|turnover|employees|headcount|budget)$/i;

/** The figures that a range names; undefined for any other text. */
function endsOf(text: string): number[] | undefined {
  const ends = text
    .replace(/^[<>]|\+$/g, '')
    .split(/[-–]| to /)
    .map((end) => readAmount(end));
  return ends.length <= 2 && ends.every((end) => end !== undefined) ? ends : undefined;
}

/** Where a range begins, by which it is compared with figures: `51-200` is 51, `$10M+` ten million. NaN for any other text. */
export function leastOf(text: string): number {
  const [from = NaN, to = Infinity] = (/^[<>]?\s*[^\p{L}\s]?\s*\d/u.test(text) && endsOf(text)) || [];
  return from < to ? (text.startsWith('<') ? 0 : from) : NaN;
}

/** A value as its column is put in order: a size that is only known roughly stands among the figures. */
export function sizeIn(field: string, value: unknown): unknown {
  const least = typeof value === 'string' && estimate.test(field) ? leastOf(value) : NaN;
  return Number.isNaN(least) ? value : least;
}

/** A day, and the time that may follow it. */
export function dayAndTime(text: string): [day: string, time: string] {
  const at = text.search(/[T ]\d\d?:\d\d/);
  return at < 0 ? [text, ''] : [text.slice(0, at).replace(/,$/, ''), text.slice(at)];
}

function readDate(text: string, order?: DayOrder): string | undefined {
  const [written, time] = dayAndTime(text);
  const day = readDay(written, order);
  if (!day || !time) return day || undefined;
  if (day === written) return text;
  const [, hour, minute, half] = /^.(\d+):(\d\d)(?::\d\d)? ?(?:([ap])m)?$/i.exec(time) ?? [];
  const hours = half ? (Number(hour) % 12) + (half.toLowerCase() === 'p' ? 12 : 0) : Number(hour);
  return hours < 24 ? `${day} ${String(hours).padStart(2, '0')}:${minute}` : undefined;
}

/** What a text stands for in a field of this kind; undefined when that can't be told for sure. */
export function readValue(field: string, kind: ValueKind, typed: string, { mark, order }: Notation = {}): string | number | undefined {
  const text = inOneWidth(typed).trim();
  if (!text) return '';
  if (kind === 'date') return readDate(text, order);
  if (field === term) return monthsIn(text);
  if (kind === 'percent') return readAmount(text.replace(/%$/, ''), mark ?? '.');
  const amount = readAmount(text, mark);
  if (amount !== undefined || !estimate.test(field)) return amount;
  if (kind !== 'number') return endsOf(text) ? text : amountInWords(text);
  // LinkedIn writes "51-200 employees".
  const size = text.replace(/\s+\p{L}+$/u, '');
  return readAmount(size) ?? (endsOf(size) ? size : countInWords(text));
}

const nouns: { readonly [Kind in ValueKind]: string } = { currency: 'amount', number: 'number', percent: 'percentage', date: 'date' };
const examples: { readonly [Kind in ValueKind]: string } = {
  currency: '1,500, 1500.50 or 1.5k',
  number: '1,500 or 12.5',
  percent: '12.5%',
  date: '1/31/2027 or 31 Jan 2027',
};

export function unreadable(kind: ValueKind, text: string): string {
  return `“${text.trim().slice(0, 60)}” is no ${nouns[kind]} that can be read for sure`;
}

/** The sentence by which a typed value is refused. */
export function whyUnread(kind: ValueKind, text: string): string {
  return `${unreadable(kind, text)}. Write it like ${examples[kind]}.`;
}
