import type { Params } from './lines.ts';

export interface DateTime {
  y: number;
  /** 1 to 12. */
  m: number;
  d: number;
  h: number;
  mi: number;
  s: number;
  utc: boolean;
  /** A day without a time. */
  date: boolean;
  tzid: string;
}

export const dayMs = 86_400_000;

export function parseDT(value: string, params: Params = {}): DateTime | undefined {
  // Some booking pages write it with dashes and colons.
  const found = /^(\d{4})-?(\d\d)-?(\d\d)(?:T(\d\d):?(\d\d):?(\d\d)?(?:\.\d+)?(Z)?)?$/.exec(value.trim());
  if (!found) return undefined;
  const date = !found[4] || params['VALUE']?.toUpperCase() === 'DATE';
  const [y = 0, m = 0, d = 0, h = 0, mi = 0, s = 0] = found.slice(1, date ? 4 : 7).map((digits) => Number(digits ?? 0));
  return { y, m, d, h, mi, s, utc: Boolean(found[7]), date, tzid: params['TZID'] ?? '' };
}

/** What the clock shows, taken as if it were UTC. */
export const wallMs = ({ y, m, d, h, mi, s }: DateTime): number => Date.UTC(y, m - 1, d, h, mi, s);
/** The moment at which this computer's clock shows it. */
export const localMs = ({ y, m, d, h, mi, s }: DateTime): number => new Date(y, m - 1, d, h, mi, s).getTime();
/** A day is counted as its midnight in UTC. */
export const dayOf = ({ y, m, d }: DateTime): number => Date.UTC(y, m - 1, d);

/** The same time of day on another day. */
export function onDay(time: DateTime, day: number): DateTime {
  const date = new Date(day);
  return { ...time, y: date.getUTCFullYear(), m: date.getUTCMonth() + 1, d: date.getUTCDate() };
}
