import { type Calendar, type CalendarEvent, type EventFacts, parseCalendar } from './calendar.ts';
import { type DateTime, dayMs, dayOf, onDay, wallMs } from './date-time.ts';
import { matches, type Rule } from './rule.ts';
import { toEpoch, type Zones } from './zones.ts';

export interface Occurrence extends EventFacts {
  /** Epoch milliseconds. */
  start: number;
  end: number;
  recurring: boolean;
  /** This date of its series was moved or changed on its own. */
  override: boolean;
  /** Where its series has such a date, in epoch milliseconds. */
  seriesStart?: number;
}

/** Whether the user, whose addresses these are, declined it. Some calendars go on listing such a meeting. */
export const isDeclined = ({ attendees }: Pick<Occurrence, 'attendees'>, own: readonly string[]): boolean =>
  attendees.some(({ email, response }) => response === 'declined' && own.includes(email));

/** Whole days are counted on the calendar, for the clocks may change within them. */
function endOf({ dtstart, dtend, durationMs }: CalendarEvent, start: DateTime, zones: Zones): number {
  if (dtstart?.date) {
    const length = dtend ? dayOf(dtend) - dayOf(dtstart) : durationMs;
    return toEpoch(onDay(start, dayOf(start) + Math.max(length, dayMs)), zones);
  }
  const lasts = dtend ? toEpoch(dtend, zones) - toEpoch(dtstart, zones) : durationMs;
  // One that begins in a skipped hour may end before that by the clock.
  const onClock = dtstart && dtend?.tzid === dtstart.tzid && dtend.utc === dtstart.utc ? wallMs(dtend) - wallMs(dtstart) : 0;
  return toEpoch(start, zones) + Math.max(0, lasts > 0 ? lasts : onClock);
}

function occurrenceAt(event: CalendarEvent, start: DateTime, zones: Zones): Occurrence {
  const { uid, allDay, status, summary, location, description, attendees, organizer, joinUrl, url, sequence, free, access } = event;
  const facts = { uid, allDay, status, summary, location, description, attendees, organizer, joinUrl, url, sequence, free, access };
  const { recurrenceId: own } = event;
  const times = { start: toEpoch(start, zones), end: endOf(event, start, zones) };
  const seriesStart = own && { seriesStart: toEpoch({ ...own, tzid: own.tzid || start.tzid }, zones) };
  return { ...facts, ...times, recurring: Boolean(own || event.rrule), override: Boolean(own), ...seriesStart };
}

/** A counted series that began longer ago has ended. */
const longestMs = 100 * 366 * dayMs;

/** The starts that a rule gives around a window. Only a series that is counted is walked from its beginning. */
function* startsOf(rule: Rule, first: DateTime, zones: Zones, fromMs: number, toMs: number): Generator<DateTime> {
  const { count = Infinity, until } = rule;
  const near = (Math.floor(fromMs / dayMs) - 1) * dayMs;
  if (count < Infinity && near - dayOf(first) > longestMs) return;
  const lastDay = Math.min(toMs, until ? dayOf(until) : Infinity) + dayMs;
  const lastStart = until && !until.date ? toEpoch({ ...until, tzid: first.tzid }, zones) : Infinity;
  let given = 0;
  for (let day = count === Infinity ? Math.max(dayOf(first), near) : dayOf(first); day <= lastDay && given < count; day += dayMs) {
    if (!matches(rule, first, day)) continue;
    given++;
    if (day < near) continue;
    const start = onDay(first, day);
    // The end of a series of whole days is written as a day, or as a time in UTC that stands for one.
    const isPastDay = until !== undefined && day > dayOf(until);
    if (until?.date ? isPastDay : toEpoch(start, zones) > lastStart && (!first.date || isPastDay)) return;
    yield start;
  }
}

function changedOnes(overrides: readonly CalendarEvent[], zones: Zones): Occurrence[] {
  return overrides.flatMap((one) => (one.dtstart && one.status !== 'CANCELLED' ? occurrenceAt(one, one.dtstart, zones) : []));
}

/** The dates of one event that begin in the window or are running when it begins, in their order. */
export function occurrences(
  master: CalendarEvent,
  overrides: readonly CalendarEvent[],
  zones: Zones,
  fromMs: number,
  toMs: number,
): Occurrence[] {
  const { dtstart, rrule, exdates, rdates } = master;
  if (!dtstart) return [];
  const length = endOf(master, dtstart, zones) - toEpoch(dtstart, zones);
  const starts = [...(rrule ? startsOf(rrule, dtstart, zones, fromMs - length, toMs) : [dtstart]), ...rdates];
  const gone = [...exdates, ...overrides.flatMap(({ recurrenceId }) => recurrenceId ?? [])];
  const goneDays = new Set(gone.filter(({ date }) => date || dtstart.date).map(dayOf));
  const goneTimes = new Set(gone.map((time) => toEpoch({ ...time, tzid: time.tzid || dtstart.tzid }, zones)));
  const kept = starts
    .filter((start) => !goneDays.has(dayOf(start)))
    .map((start) => occurrenceAt(master, start, zones))
    .filter(({ start }) => !goneTimes.has(start));
  return [...new Map(kept.map((one) => [one.start, one])).values(), ...changedOnes(overrides, zones)]
    .filter(({ start, end }) => start < toMs && (start >= fromMs || end > fromMs))
    .toSorted((a, b) => a.start - b.start);
}

/** Event by event, so that a caller can pause between them. */
export function* meetingsOf({ zones, events }: Calendar, fromMs: number, toMs: number): Generator<Occurrence[]> {
  const { masters = [], changed = [] } = Object.groupBy(events, ({ recurrenceId }) => (recurrenceId ? 'changed' : 'masters'));
  const overrides = Map.groupBy(changed, ({ uid }) => uid);
  for (const master of masters) yield occurrences(master, overrides.get(master.uid) ?? [], zones, fromMs, toMs);
  // Whoever is invited to one date of a series has that date without the series.
  const series = new Set(masters.map(({ uid }) => uid));
  const lone = changed.filter(({ uid }) => !series.has(uid));
  yield changedOnes(lone, zones).filter(({ start }) => start >= fromMs && start < toMs);
}

/** Anybody can mail a calendar, and the app stands still while it is read. An invitation takes a few milliseconds. */
const patienceMs = 250;

/** The meetings of an iCalendar text within a window, grouped by event; as many as are found in time. */
export function meetingsFromIcs(text: string, fromMs: number, toMs: number): Occurrence[] {
  const calendar = parseCalendar(text);
  const [found, until]: [Occurrence[], number] = [[], performance.now() + patienceMs];
  for (const dates of meetingsOf(calendar, fromMs, toMs)) {
    found.push(...dates);
    if (performance.now() > until) break;
  }
  return found;
}
