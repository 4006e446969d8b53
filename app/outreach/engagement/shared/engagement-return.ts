/** An account whose deal is closed is not scored. This tells when what it does since calls for a second look. */
import { counted } from '#core/shared/counted.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { actsOf, DAY, isTheirs, peopleIn, type Act, type EngagementEvent } from './cycles.ts';

/** The silence after which a customer's visit to the zone is new interest. */
export const QUIET_DAYS = 30;

export interface Return {
  /** The days of the first act that counts as a return, and of the latest. */
  since: string;
  last: string;
  n: number;
  people: number;
  why: string;
  what: string;
}

export function today(time: number = Date.now()): string {
  return localDay(new Date(time));
}

const dayIn = (value: unknown): string =>
  String(value ?? '')
    .trim()
    .slice(0, 10);

export function isDay(value: unknown): boolean {
  return /^\d{4}-\d{2}-\d{2}$/.test(dayIn(value)) && !Number.isNaN(Date.parse(`${dayIn(value)}T12:00:00`));
}

/** A customer writes in the ordinary course of things; only some acts look like a new deal. */
function whyOfCustomer({ kind, who, time }: Act, before: readonly Act[]): string {
  if (kind === 'meeting') return 'a meeting';
  if (who && kind !== 'click' && !before.some((act) => act.who === who)) return 'someone new on their side';
  const quiet = (time - (before.at(-1)?.time ?? time)) / DAY;
  return kind.startsWith('zone') && quiet >= QUIET_DAYS ? `back on the zone after ${Math.round(quiet)} quiet days` : '';
}

function inWords(acts: readonly Act[]): string {
  const words = (kinds: RegExp, one: string, many?: string): string[] => {
    const count = acts.filter(({ kind }) => kinds.test(kind)).length;
    return count ? [counted(count, one, many)] : [];
  };
  const all = [
    ...words(/^in$/, 'email from them', 'emails from them'),
    ...words(/^meeting$/, 'meeting'),
    ...words(/^call$/, 'call'),
    ...words(/^zone/, 'time on the zone', 'times on the zone'),
    ...words(/^click$/, 'click'),
  ];
  return all.join(', ') || `${counted(acts.length, 'thing')} from them`;
}

/** `stopMs` is the end of the day on which the deal closed. */
export function returnOf(
  events: readonly EngagementEvent[],
  stopMs: number,
  { won, nowMs }: { won: boolean; nowMs: number },
): Return | null {
  const acts = actsOf(events, nowMs).filter(isTheirs);
  for (const [at, act] of acts.entries()) {
    const why = act.time > stopMs && (won ? whyOfCustomer(act, acts.slice(0, at)) : 'they are in touch again');
    if (!why) continue;
    const later = acts.slice(at);
    return { since: today(act.time), last: today(acts.at(-1)?.time), n: later.length, people: peopleIn(later), why, what: inWords(later) };
  }
  return null;
}

/** Putting the alert aside hides a return until an act on a later day. */
export function showing(back: Return | null | undefined, putAside: unknown): boolean {
  return Boolean(back) && !(isDay(putAside) && dayIn(putAside) >= (back?.last ?? ''));
}

export function fromOk(from: unknown, closed: unknown, now: unknown): boolean {
  return [from, closed, now].every(isDay) && dayIn(closed) <= dayIn(from) && dayIn(from) <= dayIn(now);
}
