import type { App } from '#core/server/app.ts';
import { text } from '#book/records/shared/first-text.ts';
import type { Question } from '#packs/showings/shared/showing-day.ts';
import type { Showing } from '../../shared/home-records.ts';
import type { PastDay } from '../../shared/past-day.ts';
import type { Buyer } from '../buyers.ts';
import { personKeys } from '../door.ts';

export const BZ_HISTORY_DAYS_MAX = 20;

type Rated = Showing & { questions?: Question[] };

function saidBy({ answers = {}, questions = [], feedback }: Rated, who: string): PastDay['stops'][number]['said'][number] {
  const given = questions.flatMap(({ key, label, options }): [string, string][] => {
    const answer = text(answers[key]);
    return answer ? [[label, options?.find(({ v }) => v === answer)?.l ?? answer]] : [];
  });
  return { who, answers: given, note: text(feedback) };
}

/** The days behind the people on a page, the latest first; what others said of the same homes stays out. */
export async function _bzHistory({ store, use }: App, buyers: readonly Pick<Buyer, 'id' | 'name'>[]): Promise<PastDay[]> {
  const days = new Map<string, PastDay>();
  for (const { id, name } of buyers) {
    const own = [
      ...(await store.find('showing', { buyerRef: `contact:${id}` })),
      ...(await store.find('showing', { buyerKey: use(personKeys)._zevirPersonKey(id) })),
    ];
    for (const showing of new Map(own.map((one) => [one.id, one as Rated])).values()) {
      const { showingDayId = '', stopId = '', listingId = '' } = showing;
      const record = showingDayId ? store.get('showing_day', showingDayId) : null;
      const day = days.get(showingDayId) ?? {
        id: showingDayId,
        date: text(record?.date || showing.showingDate).slice(0, 10),
        name: text(record?.name),
        summary: text(record?.bzRecap?.text),
        stops: [],
      };
      days.set(showingDayId, day);
      const planned = record?.stops?.find((one) => (stopId ? one.id === stopId : one.listingId === listingId));
      const key = stopId || listingId || showing.id;
      let stop = day.stops.find((one) => one.key === key);
      if (!stop) {
        const label = planned?.address || planned?.headline || text(showing.property) || text(showing.listing) || 'A home';
        stop = { key, at: text(planned?.at), label, sub: text(planned?.sub), said: [] };
        day.stops.push(stop);
      }
      stop.said.push(saidBy(showing, name.split(' ')[0] ?? ''));
    }
  }
  for (const { stops } of days.values()) stops.sort((a, b) => a.at.localeCompare(b.at));
  return [...days.values()].toSorted((a, b) => b.date.localeCompare(a.date)).slice(0, BZ_HISTORY_DAYS_MAX);
}
