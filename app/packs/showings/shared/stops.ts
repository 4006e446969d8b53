import { newId, type AnyRecord } from '#core/shared/records.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { homeKey } from '#packs/homes/shared/address-key.ts';
import { _lsAt, minutesOf, timeOf } from './clock.ts';
import { hm } from './day-mails.ts';
import { _sdNormalizeQuestions, SD_BANK_MAX } from './questions.ts';
import type { ShowingDay, Stop } from './showing-day.ts';

export const usualMins = 30;
/** When the last home has been seen; NaN where a stop has no time. */
export const endOfDay = ({ date, time = '', stops = [] }: ShowingDay): number =>
  Math.max(...stops.map(({ at, mins = usualMins }) => Date.parse(`${date}T${at || time}`) + mins * 60_000));

/** Whether a home has been shown by now; without an hour it is once the day has passed. */
export function wasShown(date: string, time: unknown, now: Date): boolean {
  const [today, start] = [localDay(now), minutesOf(_lsAt(time))];
  if (date !== today || start === undefined) return date < today;
  return start + usualMins <= now.getHours() * 60 + now.getMinutes();
}

const isBlank = (stop: AnyRecord): boolean => !['address', 'headline', 'blurb', 'listingId'].some((field) => firstText(stop, field));

/** Stops as every write stores them: by their time, those without one last in the order in which they came, each with an id. */
export function _sdNormalizeStops(given: unknown): Stop[] {
  const stops: Stop[] = [];
  for (const entry of Array.isArray(given) ? (given as unknown[]) : []) {
    if (typeof entry !== 'object' || !entry || isBlank(entry as AnyRecord)) continue;
    const stop = { ...entry } as Stop;
    const id = text(stop.id);
    const isTaken = !id || stops.some((one) => one.id === id);
    const mins = Math.round(Number(stop.mins));
    const at = _lsAt(stop.at) || stop.at;
    stops.push({ ...stop, ...(at && { at }), id: isTaken ? newId('stop-') : id, mins: mins > 0 ? mins : usualMins });
  }
  return stops.toSorted((a, b) => (minutesOf(a.at) ?? Infinity) - (minutesOf(b.at) ?? Infinity) || 0);
}

const shortDay = localFormat('en-US', { weekday: 'short', month: 'short', day: 'numeric' });
/** A day as its own name tells it, such as `Sat, Oct 4`; empty without one. */
export const dayInName = (date = ''): string => (/^\d{4}-\d\d-\d\d$/.test(date) ? shortDay.format(new Date(`${date}T12:00`)) : '');

// What follows a change of a day does so in place.

/** A day that is called by its date has the new one in its name. */
function rename(day: ShowingDay, before: ShowingDay): void {
  const [told, now] = [dayInName(before.date), dayInName(day.date)];
  if (told && now && day.name === before.name && day.name?.endsWith(told)) day.name = day.name.slice(0, -told.length) + now;
}

/** What was agreed for another day, hour, home or agent is asked anew. */
function askAnew(day: ShowingDay, before: ShowingDay): void {
  const agreed = ({ date }: ShowingDay, stop: Stop): string => [date, stop.at, stop.listingId, stop.agentContactId].join('|');
  for (const stop of day.stops ?? []) {
    const [old, answer] = [before.stops?.find(({ id }) => id === stop.id), day.confirm?.[stop.id]];
    const isNewAnswer = answer?.at !== before.confirm?.[stop.id]?.at;
    if (!old || !answer || isNewAnswer) continue;
    // Who is named now may be the one who agreed while nobody was.
    const now = old.agentContactId ? stop : { ...stop, agentContactId: '' };
    if (agreed(day, now) !== agreed(before, old)) day.confirm = { ...day.confirm, [stop.id]: { ...answer, status: 'to-ask' } };
  }
}

/** What another agent booked follows the hour of its home, unless it was given one of its own. */
function moveBooking(day: ShowingDay, before: ShowingDay): void {
  const [at, { hosted }] = [day.stops?.[0]?.at ?? '', day];
  if (hosted && at && at !== before.stops?.[0]?.at && hosted.time === before.hosted?.time) day.hosted = { ...hosted, time: hm(at) };
}

/** Another start moves the whole day along, unless some home would be seen on another day. */
function moveAlong(day: ShowingDay, before: ShowingDay): void {
  const times = ({ stops = [] }: ShowingDay): string => stops.map(({ id, at }) => `${id} ${at}`).join();
  const start = minutesOf(_lsAt(day.time));
  if (day.time === before.time || start === undefined || !day.stops?.length || times(day) !== times(before)) return;
  const by = start - (minutesOf(before.time) ?? start);
  const moved = day.stops.map((stop, at) => ({
    stop,
    at: minutesOf(stop.at) === undefined ? (at ? undefined : start) : minutesOf(stop.at)! + by,
  }));
  if (moved.every(({ at = 0 }) => at >= 0 && at < 24 * 60))
    day.stops = moved.map(({ stop, at }) => (at === undefined ? stop : { ...stop, at: timeOf(at) }));
}

/**
 * Another home in a stop's place is another stop: what was said, noted and agreed of the one before is not said of it.
 * A listing and the property that it is are one home.
 */
function partHomes(day: ShowingDay, before: ShowingDay): void {
  day.stops = day.stops?.map((stop) => {
    const old = before.stops?.find(({ id }) => id === stop.id);
    const isSame = !old?.listingId || !stop.listingId || old.listingId === stop.listingId;
    if (isSame || (homeKey(text(old.address)) && homeKey(text(old.address)) === homeKey(text(stop.address)))) return stop;
    const id = newId('stop-');
    const asked = day.confirm?.[stop.id];
    if (asked) day.confirm = { ...day.confirm, [id]: { ...asked, status: 'to-ask' } };
    return { ...stop, id };
  });
}

/** A break stays between its homes when others come, go or change places; with nothing before or after it, it goes. */
function keepBreaks(day: ShowingDay, before: ShowingDay): void {
  if (!day.breaks?.length) return;
  const [now, old] = [day, before].map(({ stops = [] }) => stops.map(({ id }) => id)) as [string[], string[]];
  if (now.join() === old.join() || JSON.stringify(day.breaks) !== JSON.stringify(before.breaks)) return;
  day.breaks = day.breaks.flatMap((one) => {
    const [last, next] = [now.indexOf(old[one.after - 1] ?? ''), now.indexOf(old[one.after] ?? '')];
    const after = [last + 1, next].find((place) => place > 0 && place < now.length);
    return last < 0 && next < 0 ? one : after ? { ...one, after } : [];
  });
}

/** Homes that left a day whose page may still show them: what is said there is filed under them all the same. */
function keepLeft(day: ShowingDay, before: ShowingDay): void {
  const left = (before.stops ?? []).filter(({ id }) => !day.stops?.some((stop) => stop.id === id));
  if (!before.zevirToken || !left.length) return;
  day.leftStops = [
    ...(before.leftStops ?? []),
    ...left.map(({ id, address, listingId, listingType }) => ({
      id,
      ...(address && { address }),
      ...(listingId && { listingId }),
      ...(listingType && { listingType }),
    })),
  ];
}

/** The day begins with its first home. It may be given its hour before that, which the first home then takes. */
function beginWithFirst(day: ShowingDay, before: ShowingDay | undefined): void {
  const first = day.stops?.[0];
  if (!first) return;
  const start = first.at || before?.stops?.length ? '' : _lsAt(day.time);
  if (start) first.at = start;
  day.time = first.at ?? '';
}

/** What stands under a stop leaves with it. */
function dropWithStops(day: ShowingDay): void {
  const ids = new Set(day.stops?.map(({ id }) => id));
  for (const field of ['confirm', 'stopNotes'] as const) {
    const all = Object.entries(day[field] ?? {});
    const known = all.filter(([id]) => ids.has(id));
    if (known.length < all.length) Object.assign(day, { [field]: Object.fromEntries(known) });
  }
}

/** Gives a day its shape, in place: its values in their form, and all that hangs on its date, hours and homes as it holds now. */
export function shapeDay(day: ShowingDay, before?: ShowingDay): void {
  if (before) moveAlong(day, before);
  const hour = _lsAt(day.time);
  if (hour) day.time = hour;
  if (day.questions?.length) day.questions = _sdNormalizeQuestions(day.questions, SD_BANK_MAX);
  if (day.stops) {
    day.stops = _sdNormalizeStops(day.stops);
    if (before) {
      partHomes(day, before);
      keepLeft(day, before);
      keepBreaks(day, before);
    }
    beginWithFirst(day, before);
    day.listingIds = day.stops.flatMap(({ listingId }) => listingId || []);
    dropWithStops(day);
  }
  if (before) {
    rename(day, before);
    askAnew(day, before);
    moveBooking(day, before);
  }
}

/** What the page on which buyers rate the homes tells of a day; it was published with another where the two differ. */
export const toldOnPage = ({ date = '', stops = [] }: ShowingDay): string =>
  [date, ...stops.map(({ id, at, address, headline }) => [id, at, address, headline].join(' '))].join('; ');

/** What it asks of each home. */
export const askedOnPage = ({ questions = [] }: Pick<ShowingDay, 'questions'>): string[] =>
  questions.map(({ key, label, kind, max = '', options = [] }) => [key, label, kind, max, ...options.map(({ l }) => l)].join(' '));

/** Whether that page stands there for another day than this one is now, asks something else, or is for other people. */
export function isPageBehind(day: ShowingDay, people: readonly { id: string }[]): boolean {
  const { zevirShows, zevirAsks, zevirLinks: links = {}, hosted } = day;
  if (zevirAsks && zevirAsks.join('; ') !== askedOnPage(day).join('; ')) return true;
  const isOther = (): boolean =>
    people.length > 0 && (people.some(({ id }) => !links[id]) || Object.keys(links).some((id) => !people.some((one) => one.id === id)));
  return zevirShows !== undefined && (zevirShows !== toldOnPage(day) || (!hosted && isOther()));
}
