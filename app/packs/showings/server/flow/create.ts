import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { buyers, listings } from '#packs/homes/server/door.ts';
import { zoneForDay } from '#packs/homes/shared/buyer-zone.ts';
import { namesTogether, type DayHome, type DayPlan, type DayProof } from '../../shared/day-flow.ts';
import { dayRows, planDay, settleBreaks, type PlannedStop } from '../../shared/plan.ts';
import { publishDay, type ShowingDay, type Stop } from '../../shared/showing-day.ts';
import { homeOf } from './homes.ts';

const type = 'showing_day';

/** The times of a day, or a sentence that says why there are none. */
export function plan(app: App, { homes, start, mins, breaks }: DayPlan): { stops: PlannedStop[]; found: Map<string, DayHome> } | string {
  const found = new Map(
    homes.flatMap(({ id }) => {
      const home = homeOf(app, id);
      return home ? [[id, home] as const] : [];
    }),
  );
  if (found.size < homes.length) return 'One of these homes is not on file any more. Take it off the day.';
  const placed = homes.map(({ id, at, mins: own }) => ({
    id,
    lat: found.get(id)!.lat,
    lon: found.get(id)!.lon,
    ...(at && { at }),
    ...(own && { mins: own }),
  }));
  const stops = planDay(placed, start, mins, breaks);
  return typeof stops === 'string' ? stops : { stops, found };
}

export async function create(app: App, sent: DayPlan & { contactIds: string[]; date: string }): Promise<DayProof | string> {
  const { contactIds, date, homes } = sent;
  const { store } = app;
  const people = contactIds.filter((id) => store.get('contact', id));
  if (!people.length) return 'Choose who the day is for: their contact is not on file any more.';
  const planned = plan(app, sent);
  if (typeof planned === 'string') return planned;
  const noon = new Date(`${date}T12:00`);
  const weekday = noon.toLocaleDateString('en-US', { weekday: 'long' });
  const breaks = settleBreaks(sent.breaks, planned.stops.length);
  const [stopNotes, confirm]: [NonNullable<ShowingDay['stopNotes']>, NonNullable<ShowingDay['confirm']>] = [{}, {}];
  const now = new Date(app.now()).toISOString();
  const me = (await app.use(listings)._bzMe())?.id;
  const stops = planned.stops.map(({ id: listingId, at, mins }): Stop => {
    const home = planned.found.get(listingId)!;
    const picked = homes.find((one) => one.id === listingId)!;
    const id = newId('stop-');
    if (picked.note.trim()) stopNotes[id] = picked.note.trim();
    if (picked.confirm && home.agentContactId && home.agentContactId !== me) confirm[id] = { status: 'to-ask', at: now };
    const { type: listingType, addr: address, town, priceRaw: price, beds, baths, agentContactId } = home;
    return { id, at, mins, listingId, listingType, address, town, price, beds, baths, agentContactId };
  });
  const dayId = newId('Sdy-', 5);
  await store.put(type, { id: dayId, date, status: 'Planned', stops, breaks, stopNotes, confirm });
  try {
    for (const id of people) await store.link(dayId, id);
  } catch (error) {
    // Without its people it is no day for anybody, and trying again would make a second.
    await store.remove(type, dayId);
    return `The day was not created: ${reasonOf(error)}`;
  }
  const who = namesTogether(app.use(buyers)._bzBuyers(dayId)) || 'Buyers';
  const name = `${who} — ${noon.toLocaleDateString('en-US', { weekday: 'short', month: 'short', day: 'numeric' })}`;

  // From here on the day stands; what else did not work is told beside it, and finished from the day's page.
  const problems = await store.patch(type, dayId, { name }).then(
    () => '',
    (error: unknown) => reasonOf(error),
  );
  const zone = await app.api(zoneForDay, { id: dayId, ensure: '1' }).then(
    (found) => (found.ok ? found.zone : null),
    () => null,
  );
  const zevir = await app.api(publishDay, { recordId: dayId }).then(
    (made) => (made.ok ? { ok: true, people: made.people, preview: made.preview } : { ok: false, error: made.error }),
    (error: unknown) => ({ ok: false, error: problems || reasonOf(error) }),
  );
  return {
    dayId,
    name,
    weekday,
    date,
    range: dayRows(stops, breaks).range,
    homes: stops.length,
    breaks: breaks.length,
    who,
    zone: zone && { id: zone.id, name: zone.name, live: zone.live },
    zevir,
    confirmAsked: Object.keys(confirm).length,
  };
}
