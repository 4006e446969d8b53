// What was said on a day, home by home, and what it tells the agent.
import type { App } from '#core/server/app.ts';
import { text } from '#book/records/shared/first-text.ts';
import { personKeys } from '#packs/homes/server/door.ts';
import type { Advice, AskedQuestion, FeedbackOfDay, SaidRow } from '../../shared/day-feedback.ts';
import type { Question } from '../../shared/showing-day.ts';
import { readDay, type RatedDay, type StopSaid } from '../day-mails/rated-day.ts';
import { _sdAdviceWorstQ, _sdStopPool, scoreOf, type RatedShowing } from './pool.ts';

const mostDays = 12;

const wordsOf = ({ key, label, kind, options, max }: Question): AskedQuestion => ({
  key,
  label,
  kind,
  ...(options && { options: options.map(({ l }) => l) }),
  ...(max && { max }),
});

function rowOf({ buyer, role, answers = {}, questions = [], feedback }: RatedShowing): SaidRow {
  const said = questions.flatMap(({ key, options }) => {
    const answer = text(answers[key]);
    return answer ? [[key, options?.find(({ v }) => v === answer)?.l ?? answer]] : [];
  });
  return { who: text(buyer), role: role ?? 'buyer', answers: Object.fromEntries(said), note: text(feedback) };
}

function viewOf({ day, stops }: RatedDay): FeedbackOfDay {
  return {
    id: day.id,
    name: text(day.name),
    date: text(day.date).slice(0, 10),
    stops: stops.map(({ stop, label, said }) => ({
      ..._sdStopPool({ said }),
      id: stop.id,
      label,
      listingId: stop.listingId ?? '',
      listingType: stop.listingType || 'on_market',
      questions: [
        ...new Map(said.flatMap(({ questions = [] }) => questions).map((question) => [question.key, wordsOf(question)])).values(),
      ],
      said: said.map(rowOf),
    })),
  };
}

const list = new Intl.ListFormat('en');
const clearly = 67;
/** Two people this far apart see a home differently. */
const apart = 50;

function scoresOf({ said }: StopSaid): number[] {
  return said.flatMap((one) => (one.role === 'agent' ? [] : (scoreOf([one]).score ?? [])));
}

export function adviceOn(stops: readonly StopSaid[]): Advice[] {
  const rated = stops.map((stop) => ({ ...stop, score: scoreOf(stop.said).score }));
  const [best] = rated.filter(({ score }) => (score ?? 0) >= clearly).toSorted((a, b) => b.score! - a.score!);
  const worst = _sdAdviceWorstQ(stops);
  const split = stops.filter((stop) => Math.max(...scoresOf(stop)) - Math.min(...scoresOf(stop)) >= apart).map(({ label }) => label);
  const quiet = rated.filter(({ said }) => !said.length).map(({ label }) => label);
  if (quiet.length === stops.length) return [];
  return [
    ...(best ? [{ kind: 'favorite' as const, text: `${best.label} came closest to what they want.` }] : []),
    ...(worst && worst.avg < 0.5 ? [{ kind: 'worst' as const, text: `“${worst.label}” ran worst across the day.` }] : []),
    ...(split.length
      ? [
          {
            kind: 'split' as const,
            text: `They see ${list.format(split)} differently. Ask each of them about ${split.length > 1 ? 'them' : 'it'}.`,
          },
        ]
      : []),
    ...(quiet.length ? [{ kind: 'quiet' as const, text: `Nobody has rated ${list.format(quiet)} yet.` }] : []),
  ];
}

export async function feedbackOfDay(app: App, id: string): Promise<{ days: FeedbackOfDay[]; advice: Advice[] }> {
  const rated = await readDay(app, id);
  return { days: [viewOf(rated)], advice: adviceOn(rated.stops) };
}

/** The days on which somebody rated homes, with their own words alone. */
export async function feedbackOfBuyer(app: App, contactId: string): Promise<{ days: FeedbackOfDay[]; advice: Advice[] }> {
  const buyerKey = app.use(personKeys)._zevirPersonKey(contactId);
  const isOwn = (row: RatedShowing): boolean => row.buyerRef === `contact:${contactId}` || row.buyerKey === buyerKey;
  const own = [
    ...(await app.store.find('showing', { buyerRef: `contact:${contactId}` })),
    ...(await app.store.find('showing', { buyerKey })),
  ];
  const ids = [...new Set(own.map(({ showingDayId = '' }) => showingDayId))].filter((id) => app.store.get('showing_day', id));
  const days: FeedbackOfDay[] = [];
  for (const id of ids) {
    const { day, stops } = await readDay(app, id);
    const said = stops.map((stop) => ({ ...stop, said: stop.said.filter(isOwn) })).filter((stop) => stop.said.length);
    if (said.length) days.push(viewOf({ day, stops: said }));
  }
  return { days: days.toSorted((a, b) => b.date.localeCompare(a.date)).slice(0, mostDays), advice: [] };
}
