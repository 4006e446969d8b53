// The shapes of a captured text that carry data of their own: a sum, a mail with its headers, the time of an invitation.
import { readDay } from '#book/records/shared/read-day.ts';
import { magnitudesBehind, plainMagnitude, readAmount } from '#book/records/shared/field-format.ts';
import { headerKeyOf } from '#mail/mailbox/shared/reading/languages.ts';

/** Thousands may stand apart, as in "12 500" and "12'500". */
export const figureApart: string = String.raw`\d{1,3}(?:[ \u00a0\u202f'’]\d{3})+(?!\d)(?:[.,]\d\d?(?!\d))?`;
export const magnitude: string = String.raw`(?:${plainMagnitude}|[km]|mm)(?:\b|(?<=€))`;
/** Only where a text begins with them do figures that stand apart belong together: "Option 1 500" names two. */
const sum = new RegExp(
  String.raw`([-\u2212]?)(?:\p{Sc}\s{0,3})?((?<=^[^\p{L}\d]*(?:[A-Z]{3}\s?)?)${figureApart}|\d(?:[\d.,]*\d)?)(?:\s{0,3}(${magnitude}))?`,
  'iu',
);

/** The first amount in a text; below zero after a minus sign, or where brackets enclose the whole text as in accounts. */
export function _captureMoney(text: string): number | null {
  const [, minus, digits = '', letter = ''] = sum.exec(magnitudesBehind(text)) ?? [];
  // No price but one in dollars or pounds has a point and three decimals: "4.500 EUR" is as much as "€4,500".
  const amount = readAmount(digits + letter) ?? readAmount(digits + letter, /[$£]/.test(text) ? '.' : ',');
  if (amount === undefined) return null;
  return minus || /^\(.*\)$/s.test(text.trim()) ? -amount : amount;
}

export interface PastedMail {
  from: string;
  to: string;
  subject: string;
  date: string;
}

/** A mail that was pasted whole, with its headers on top. */
export function _captureEmail(text: string): PastedMail | null {
  const lines = text.slice(0, 1200).split('\n');
  // Mail as plain text writes bold words between asterisks.
  const header = (...keys: string[]): string =>
    lines
      .find((line) => keys.includes(headerKeyOf(line)))
      ?.replace(/^[^:：]*[:：]\*?/, '')
      .trim() ?? '';
  const mail = { from: header('from'), to: header('to'), subject: header('subject'), date: header('sent', 'date') };
  return mail.from && (mail.subject || mail.to) ? mail : null;
}

export interface InviteTime {
  start: string;
  /** Empty where the line names one time or none. */
  end: string;
}

const monthNames = '(?:jan|feb|mar|apr|may|jun|jul|aug|sep|oct|nov|dec)[a-z]{0,6}';
/** The times of a line stand after a date in words, but on either side of one in figures. */
const dates = [
  new RegExp(String.raw`\b(?<month>${monthNames})\.? (?<day>\d\d?)(?:st|nd|rd|th)?,? (?<year>\d{4})\b`, 'i'),
  new RegExp(String.raw`(?<!\d)(?<day>\d\d?)(?:st|nd|rd|th|\.)? (?<month>${monthNames})\.?,? (?<year>\d{4})\b`, 'i'),
  /(?<!\d)(?<month>\d\d?)\/(?<day>\d\d?)\/(?<year>\d{4})(?!\d)/,
  /(?<!\d)(?<year>\d{4})-(?<month>\d\d)-(?<day>\d\d)(?!\d)/,
  /(?<!\d)(?<day>\d\d?)[/.](?<month>\d\d?)[/.](?<year>\d{4})(?!\d)/,
];

const clock = String.raw`(?<!\d)(\d\d?)(?::(\d\d))?(?!\d) ?([ap]\.?m\b\.?)?`;
const range = new RegExp(`${clock} ?- ?${clock}`, 'i');
const single = [/(?<!\d)(\d\d?)(?::(\d\d))? ?([ap]\.?m\b\.?)/i, /(?<!\d)(\d\d?):(\d\d)(?!\d)()/];

type Half = 'a' | 'p' | '';
const halfOf = (mark = ''): Half => mark.charAt(0).toLowerCase() as Half;
const otherHalf = (half: Half): Half => (half === 'a' ? 'p' : 'a');

/** Minutes since midnight; NaN for what no clock shows. */
function minutesAt(hour: string, minute: string, half: Half): number {
  const hours = half && Number(hour) <= 12 ? (Number(hour) % 12) + (half === 'p' ? 12 : 0) : Number(hour);
  return hours < 24 && Number(minute) < 60 ? hours * 60 + Number(minute) : NaN;
}

function rangeIn(text: string): [start: number, end: number] | undefined {
  const [, hour = '', minute = '0', mark, endHour = '', endMinute = '0', endMark] = range.exec(text) ?? [];
  const [half, endHalf] = [halfOf(mark) || halfOf(endMark), halfOf(endMark) || halfOf(mark)];
  let start = minutesAt(hour, minute, half);
  let end = minutesAt(endHour, endMinute, endHalf);
  // "11:30 - 12:30pm" begins in the morning: a mark that was borrowed gives way where it puts the start last.
  if (start >= end && !mark && endMark) start = minutesAt(hour, minute, otherHalf(half));
  if (start >= end && mark && !endMark) end = minutesAt(endHour, endMinute, otherHalf(endHalf));
  if (!hour || Number.isNaN(start + end)) return undefined;
  return [start, end > start ? end : end + 24 * 60];
}

function timesIn(text: string): [start: number, end?: number] {
  const [, hour = '', minute = '0', mark] = single.map((form) => form.exec(text)).find(Boolean) ?? [];
  const start = hour ? minutesAt(hour, minute, halfOf(mark)) : NaN;
  return rangeIn(text) ?? [Number.isNaN(start) ? 9 * 60 : start];
}

/** The day and time that a line of an invitation names, on this computer's clock; nine o'clock where it names a day alone. */
export function parseWhen(line: string): InviteTime | null {
  const text = line
    .slice(0, 500)
    .replace(/\([^()]*\)/g, ' ')
    .replace(/[–—]/g, '-')
    .replace(/\s+/g, ' ')
    .replace(/ to /i, ' - ');
  for (const pattern of dates) {
    const found = pattern.exec(text);
    const { year = '', month = '', day = '' } = found?.groups ?? {};
    const inFigures = /^\d/.test(month);
    const on = readDay(inFigures ? `${year}-${month}-${day}` : `${month} ${day} ${year}`);
    if (!found || !on) continue;
    const after = text.slice(found.index + found[0].length);
    const [start, end] = timesIn(inFigures ? `${text.slice(0, found.index)} | ${after}` : after);
    const at = (minutes: number): string => {
      const time = new Date(`${on}T00:00`);
      time.setHours(0, minutes);
      return time.toISOString();
    };
    return { start: at(start), end: end === undefined ? '' : at(end) };
  }
  return null;
}
