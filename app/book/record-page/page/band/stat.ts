import { on } from '#core/page/handlers.ts';
import { capital } from '#core/shared/capital.ts';
import { guessFormat, isCode } from '#book/records/shared/field-format.ts';
import { firstText, type Fields } from '#book/records/shared/first-text.ts';
import { fullMoney, shortMoney } from '#book/records/shared/short-money.ts';
import { clockText, _clock } from '#book/records/shared/time-of-day.ts';
import { _compact, _grp, _num, _trim } from './figures.ts';
import { _daysFrom, _DOW, _rel, type Moment, readMoment, shortDay } from './moments.ts';

export interface Stat {
  kind: 'pill' | 'num' | 'date' | 'text';
  text: string;
  /** The whole value, where `text` is shorter. */
  title?: string;
  color?: string;
  /** The second line of a date. */
  sub?: string;
  subColor?: string;
}
export interface DateShown {
  text: string;
  rel: string;
  color: string;
}

const late = '#dc2626';
const soon = '#d97706';
/** The day on which dues were paid or a sale closed is none; `closeDate` is one. */
const _DEADLINE = /^(?!.*(?:paid|closed(?!ate|ay))).*(?:due|deadline|expir|renew|close|end(s|ing)?(date|at|on)?$|by$|nextstep)/i;
const _PCT_KEY = /percent|pct|probability|(win|close|open|click|reply|tax|interest)rate$/i;
const _SETTLED = /\bpaid|settled|void|refunded|cancel/i;
const _FINISHED = /\b(won|lost|closed|done|complete|ended|finished|sold|cancel|archiv|expired|withdrawn|paid|returned)/i;
const dateKey = /(date|Date|At|On|Due|By)$/;
const dayMs = /^\d{4}-\d{1,2}-\d{1,2}/;

const tones: readonly (readonly [RegExp, string])[] = [
  [/\b(won|active|paid|done|approved|complete|customer|deliver|live|yes|strong)/i, 'green'],
  [/lost|overdue|unpaid|cancel|reject|declin|opt-out|blocked|\bno$/i, 'red'],
  [/pending|hold|risk|paused|waiting|review|draft/i, 'amber'],
];
/** What a state says without what it denies: "Not paid" and "Partially paid" are not paid. */
const affirmed = (state: string): string => state.replace(/\b(?:not|never|won['’]t|partly|partially)(?: yet)? \p{L}+/giu, '');

/** The colour of a state's word. */
export function _tone(value: string): string {
  const said = affirmed(value);
  const tone = tones.find(([words]) => words.test(said))?.[1];
  return tone ? `var(--${tone})` : 'var(--muted)';
}

/** On a finished record nothing is late any more. */
function isClosed(key: string, record: Fields | undefined): boolean {
  const state = record && firstText(record, 'status', 'stage', 'listingStatus', 'transactionStatus', 'offerStatus', 'state');
  return Boolean(state) && (/pay|invoice/i.test(key) ? _SETTLED : _FINISHED).test(affirmed(state ?? ''));
}

type IsMet = (key: string, record: Fields) => boolean;
const met: IsMet[] = [];
/** Tells of a feature's records which of their deadlines were met while the rest goes on. */
export function _rcDeadlineMet(isMet: IsMet): void {
  met.push(isMet);
}

function deadlineColour(key: string, days: number, record: Fields | undefined): string {
  if (!_DEADLINE.test(key) || days > 3 || isClosed(key, record)) return '';
  if (record && met.some((isMet) => isMet(key, record))) return '';
  return days < 0 ? late : soon;
}

function recordHere(): Fields | undefined {
  return on._edtRefCtx ?? on._entityDetailState?.record;
}

function dateStat(key: string, { at, hasTime }: Moment): Stat {
  const days = _daysFrom(at);
  const subColor = deadlineColour(key, days, recordHere());
  return {
    kind: 'date',
    text: shortDay(at),
    sub: [`${_DOW[at.getDay()]}${hasTime ? ` ${_clock(at)}` : ''}`, _rel(days)].join(' · '),
    ...(subColor && { subColor }),
    title: at.toLocaleDateString(undefined, { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' }),
  };
}

/** A number in full, or short with the full one in its tip. */
function numberStat(value: number, shortFrom: number, inFull = _grp, inShort = _compact): Stat {
  const full = inFull(value);
  return Math.abs(value) >= shortFrom ? { kind: 'num', text: inShort(value), title: full } : { kind: 'num', text: full };
}

/** How a field reads among the stats of a record; undefined for what can't be one. */
export function _rcStatFmt(key: string, val: unknown, ftype = ''): Stat | undefined {
  const text = typeof val === 'boolean' ? (val ? 'Yes' : 'No') : String(val ?? '').trim();
  if (!text || typeof val === 'object') return undefined;
  if (/^(pill|status|tag)$/.test(ftype)) return { kind: 'pill', text: capital(text), color: _tone(text) };
  const number = _num(val);
  if (ftype === 'currency') return number === undefined ? undefined : numberStat(number, 100_000, fullMoney, shortMoney);
  if (!ftype && number !== undefined && guessFormat(key) === 'currency') return _rcStatFmt(key, val, 'currency');
  if (ftype === 'percent') return number === undefined ? undefined : { kind: 'num', text: `${_trim(number)}%` };
  const moment = /^date(time)?$/.test(ftype) || (dateKey.test(key) && dayMs.test(text)) ? readMoment(val) : undefined;
  if (moment) return dateStat(key, moment);
  // `0047` is no forty-seven.
  const isQuantity = number !== undefined && !isCode(key) && !/^0\d/.test(text) && text.length <= 15;
  const counts = isQuantity && /^(count|number|integer|text|)$/.test(ftype);
  if (!counts) return { kind: 'text', text: clockText(text) };
  return _PCT_KEY.test(key) ? { kind: 'num', text: `${_trim(number)}%` } : numberStat(number, 10_000);
}

/** How a date field reads on a card; undefined for what is no date. */
export function _rcDate(key: string, val: unknown, rec?: Fields): DateShown | undefined {
  const moment = readMoment(val);
  if (!moment) return undefined;
  const { at, hasTime } = moment;
  const days = _daysFrom(at);
  const near = Math.abs(days) <= 42;
  const text = `${_DOW[at.getDay()]}, ${shortDay(at)}${hasTime ? ` · ${_clock(at)}` : ''}`;
  return { text, rel: near ? _rel(days) : '', color: near ? deadlineColour(key, days, rec ?? recordHere()) : '' };
}
