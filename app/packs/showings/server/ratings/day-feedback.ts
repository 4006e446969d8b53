import type { App } from '#core/server/app.ts';
import { text } from '#book/records/shared/first-text.ts';
import type { RatedStop, ShowingFeedback, StopEntry } from '../door.ts';
import { scoreOf, type RatedShowing } from './pool.ts';
import { _bzDaySummary } from './recap.ts';

const days = 'showing_day';
const showings = 'showing';

const wordsOf = ({ answers = {}, questions = [] }: RatedShowing): { [question: string]: string } =>
  Object.fromEntries(
    questions.flatMap(({ key, options }) => {
      const said = text(answers[key]);
      return said ? [[key, options?.find(({ v }) => v === said)?.l ?? said]] : [];
    }),
  );

export function makeShowingFeedback(app: App): ShowingFeedback {
  const { store } = app;
  return {
    _bzDaySummary: (dayId, said, run) => _bzDaySummary(app, dayId, said, run),
    async _sdDayFeedback(dayId) {
      const day = store.get(days, dayId);
      const said = day ? ((await store.find(showings, { showingDayId: dayId })) as RatedShowing[]) : [];
      if (!day || !said.length) return null;
      const stops = (day.stops ?? []).map((stop): RatedStop => {
        const own = said.filter(({ stopId }) => stopId === stop.id);
        return {
          at: stop.at ?? '',
          label: stop.address || stop.headline || 'A home',
          listingId: stop.listingId ?? '',
          score: scoreOf(own).score,
          said: own.map((one): StopEntry => ({ ...wordsOf(one), who: one.buyer || 'A buyer', note: text(one.feedback) })),
        };
      });
      return {
        name: text(day.name),
        date: text(day.date),
        live: Boolean(day.zevirToken) && !day.zevirClosedAt,
        score: scoreOf(said).score,
        stops,
        recap: text(day.bzRecap?.text),
      };
    },
    answersLine: (_stop, { who: _who, note: _note, ...answers }) => Object.values(answers).map(text).filter(Boolean).join(' · '),
  };
}
