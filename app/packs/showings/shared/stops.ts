import { newId, type AnyRecord } from '#core/shared/records.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { minutesOf } from './clock.ts';
import { _sdNormalizeQuestions, SD_BANK_MAX } from './questions.ts';
import type { ShowingDay, Stop } from './showing-day.ts';

export const usualMins = 30;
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
    stops.push({ ...stop, id: isTaken ? newId('stop-') : id, mins: mins > 0 ? mins : usualMins });
  }
  return stops.toSorted((a, b) => (minutesOf(a.at) ?? Infinity) - (minutesOf(b.at) ?? Infinity) || 0);
}

/** Gives a day its shape, in place: what stands under a stop leaves with it. */
export function shapeDay(day: ShowingDay): void {
  if (day.questions?.length) day.questions = _sdNormalizeQuestions(day.questions, SD_BANK_MAX);
  if (!day.stops) return;
  day.stops = _sdNormalizeStops(day.stops);
  day.time = day.stops[0]?.at ?? '';
  day.listingIds = day.stops.flatMap(({ listingId }) => listingId || []);
  const ids = new Set(day.stops.map(({ id }) => id));
  for (const field of ['confirm', 'stopNotes'] as const) {
    const known = Object.entries(day[field] ?? {}).filter(([id]) => ids.has(id));
    if (known.length < Object.keys(day[field] ?? {}).length) Object.assign(day, { [field]: Object.fromEntries(known) });
  }
}
