/** What a model writes into the value of a filter: signs, spans, and days in words. */
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { amountMeant, readAmount } from '#book/records/shared/field-format.ts';
import { isOrder } from '#book/records/shared/order.ts';
import { _cfDayIn, daysMeant } from '#book/records/shared/typed-day.ts';
import { readOp } from '#insight/reports/shared/report-values.ts';
import { matchNumber } from '../../shared/query.ts';

const signs: { readonly [sign: string]: string } = {
  '>': 'gt',
  '>=': 'gte',
  '<': 'lt',
  '<=': 'lte',
  '=': 'eq',
  '!=': 'ne',
  '<>': 'ne',
};

interface WrittenTest {
  op: string;
  value: string;
}

/** "$50k..$100k", "2026-10-01 - 2026-12-31" or "10m-50m"; "e2e-b2b" is a word. */
function endsIn(value: string): [from: string, to: string] | undefined {
  const [, from = '', to = ''] = /^([^\p{L}\s]?\d\S*?)(?:\s*\.\.\s*|\s+(?:to|[-–])\s+)([^\p{L}\s]?\d\S*)$/u.exec(value) ?? [];
  if (from) return [from, to];
  const [least, most, ...others] = value.split(/[-–]/);
  return least && most && !others.length && amountMeant(least) !== undefined && amountMeant(most) !== undefined ? [least, most] : undefined;
}

/** "over 50k", "at least $5,000" or "after 2026-10-01". What is "over 30 days ago" is earlier than that, so a length of time is none. */
function saidTest(value: string, now: Date): WrittenTest | undefined {
  const words = value.split(' ');
  for (let count = Math.min(3, words.length - 1); count > 0; count -= 1) {
    const [op, rest] = [readOp(words.slice(0, count).join(' ')), words.slice(count).join(' ')];
    const isBound = amountMeant(rest) !== undefined || Boolean(!/s$| ago$/.test(rest) && (_cfDayOf(rest) || daysIn(rest, now)));
    if (isOrder(op) && isBound) return { op, value: rest };
  }
  return undefined;
}

/** What a model writes into the value as it does for numbers: ">2026-03-01", "10k..20k" or "!=Closed Won". As a text, nothing would hold it. */
export function writtenTests(value: string, now: Date): WrittenTest[] {
  if (matchNumber(0, value) !== undefined) return [];
  const [from, to] = endsIn(value) ?? [];
  if (from && to)
    return [
      { op: 'gte', value: from },
      { op: 'lte', value: to },
    ];
  const [, sign = '', rest = ''] = /^([<>]=?|!=|<>|=)\s*([^<>=].*)$/.exec(value) ?? [];
  return signs[sign] ? [{ op: signs[sign], value: rest }] : [saidTest(value, now) ?? []].flat();
}

/** The days that "last month", "30 days ago", "October 1" or "October 2026" mean. */
export function daysIn(words: string, now: Date): { first: string; last: string } | undefined {
  // `2026` may be a figure as well.
  const span = /^\d+$/.test(words) ? undefined : daysMeant(words.replace(/ ago$/, ''), now);
  if (span) return words.endsWith(' ago') ? { first: span.first, last: span.first } : span;
  const day = /[a-z]/.test(words) && readAmount(words) === undefined && !_cfDayOf(words) ? _cfDayIn(words) : '';
  return day ? { first: day, last: day } : undefined;
}

/** What is after last month is after its last day, and before it, before its first. */
export function onDays({ op, value }: WrittenTest, now: Date): WrittenTest {
  const days = isOrder(op) ? daysIn(value, now) : undefined;
  return { op, value: days ? days[op === 'gt' || op === 'lte' ? 'last' : 'first'] : value };
}
