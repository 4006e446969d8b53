import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { addPlaces } from '../../shared/add-to-day.ts';
import { _lsAt, minutesOf, timeOf } from '../../shared/clock.ts';
import { mostStops } from '../../shared/plan.ts';
import type { Stop } from '../../shared/showing-day.ts';
import { usualMins } from '../../shared/stops.ts';
import { homeOf } from './homes.ts';

/** On the road from one home to the next, until the day is planned anew. */
const between = 15;

/** A home as a stop: with its listing's price and agent, or what is on file of a property that is not for sale. */
function stopOf(app: App, type: string, id: string): Omit<Stop, 'id'> | undefined {
  const home = type === 'property' ? undefined : homeOf(app, id);
  if (home) {
    const { addr: address, town, priceRaw: price, beds, baths, agentContactId } = home;
    return { listingId: id, listingType: home.type, address, town, price, beds, baths, agentContactId };
  }
  const property = type === 'property' ? app.store.get('property', id) : null;
  const fact = (...fields: string[]): string => firstText(property ?? {}, ...fields);
  const address = fact('address', 'name');
  return address ? { listingId: id, listingType: type, address, town: fact('city'), beds: fact('beds'), baths: fact('baths') } : undefined;
}

export const answerAddPlaces: Answered = answer(
  addPlaces,
  { dayId: z.string(), type: z.string(), ids: z.array(z.string()).min(1, 'Choose at least one home.'), contactIds: z.array(z.string()) },
  async ({ dayId, type, ids, contactIds }, app) => {
    const day = app.store.get('showing_day', dayId);
    if (!day) return refuse(404, 'That showing day is gone.');
    const stops = [...(day.stops ?? [])];
    const fresh = [...new Set(ids)].filter((id) => !stops.some(({ listingId }) => listingId === id));
    const found = fresh.flatMap((id) => stopOf(app, type, id) ?? []);
    if (found.length < fresh.length) return refuse(404, 'One of these homes is not on file any more.');
    if (stops.length + found.length > mostStops)
      return refuse(400, `A day takes ${mostStops} homes at most, and this one has ${stops.length}.`);
    const ends = stops.flatMap(({ at, mins = usualMins }) => (minutesOf(at) === undefined ? [] : minutesOf(at)! + mins));
    let next = ends.length ? Math.max(...ends) + between : stops.length ? undefined : minutesOf(_lsAt(day.time));
    for (const home of found) {
      const hasTime = next !== undefined && next + usualMins < 24 * 60;
      stops.push({ id: newId('stop-'), mins: usualMins, ...(hasTime && { at: timeOf(next!) }), ...home });
      if (next !== undefined) next += usualMins + between;
    }
    if (found.length) await app.store.patch('showing_day', dayId, { stops });
    const linked = new Set(app.store.getLinked(dayId));
    const joining = [...new Set(contactIds)].filter((id) => !linked.has(id) && app.store.get('contact', id));
    for (const id of joining) await app.store.link(dayId, id);
    const published = Boolean(day.zevirToken) && !day.zevirClosedAt;
    return { ok: true, added: found.length, people: joining.length, published };
  },
);
