import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { text } from '#book/records/shared/first-text.ts';
import { _zvHash32 } from '#outreach/sequences/shared/schedule.ts';
import type { ShowingDay, Stop } from '../../shared/showing-day.ts';
import type { RatedShowing } from '../ratings/pool.ts';

export interface StopSaid {
  stop: Stop;
  label: string;
  said: RatedShowing[];
}
export interface RatedDay {
  day: ShowingDay;
  /** In the day's order, those of which nobody said anything too. */
  stops: StopSaid[];
}

/** What one person said, in the words of the questions. */
export const answersOf = ({ answers = {}, questions = [] }: RatedShowing): [label: string, answer: string][] =>
  questions.flatMap(({ key, label, options }) => {
    const answer = text(answers[key]);
    return answer ? [[label || key, options?.find(({ v }) => v === answer)?.l ?? answer] as [string, string]] : [];
  });

export const hasSaid = (showing: RatedShowing): boolean => text(showing.feedback) !== '' || answersOf(showing).length > 0;

/** Lays what was said over the day's own stops, which know what each is called and when it was. */
function _sdDayFill(day: ShowingDay, said: readonly RatedShowing[]): RatedDay {
  const stops = (day.stops ?? []).map((stop) => ({
    stop,
    label: stop.address || stop.headline || 'A home',
    said: said.filter(({ stopId, listingId }) => (stopId ? stopId === stop.id : Boolean(listingId) && listingId === stop.listingId)),
  }));
  return { day, stops };
}

export async function readDay({ store }: App, id: string): Promise<RatedDay> {
  const day = store.get('showing_day', id);
  if (!day) throw new Refusal('That showing day is gone.');
  return _sdDayFill(day, ((await store.find('showing', { showingDayId: id })) as RatedShowing[]).filter(hasSaid));
}

/** Changes with what a mail about these homes would say, and with nothing else. */
export function _sdGroupStamp(stops: readonly StopSaid[]): string {
  const pieces = stops.flatMap(({ label, said }) => [
    label,
    ...said.flatMap(({ buyerKey, buyer, feedback, answers = {} }) => [
      `${buyerKey || buyer || ''}||${text(feedback)}`,
      ...Object.keys(answers)
        .toSorted((a, b) => (a < b ? -1 : 1))
        .map((key) => `${key}=${answers[key]}`),
    ]),
  ]);
  return pieces.length ? `${_zvHash32(pieces.join('\u0001'))}` : '';
}
