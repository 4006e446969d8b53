import { expect, test } from 'vitest';
import { merges } from '#book/records/server/door.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { comingDays, confirmStop, createDay, dayBuyers, dayHomes, daySummary, goesBy, namesTogether } from '../shared/day-flow.ts';
import { planDay, routeOrder } from '../shared/plan.ts';
import { clearZevirs, publishDay, unpublishDay, zevirDays, type ShowingDay, type Stop } from '../shared/showing-day.ts';
import { _sdNormalizeStops, shapeDay, toldOnPage } from '../shared/stops.ts';
import { comingShowings, showingFeedback } from './door.ts';
import { pullAnswers } from './ratings/answers.ts';

test('a day is planned along the shortest road, around what has a time of its own', () => {
  const at = (id: string, lon: number, more = {}) => ({ id, lat: 30, lon, ...more });
  const homes = [at('b', 0.2), at('c', 0.3), at('a', 0.1)];
  expect(routeOrder(homes).map(({ id }) => id)).toEqual(['c', 'b', 'a']);
  const plan = planDay(homes, '10:00', 20, [{ kind: 'lunch', after: 1 }]);
  expect(plan).toMatchObject([
    { id: 'c', at: '10:00' },
    { id: 'b', at: '11:19' },
    { id: 'a', at: '11:53' },
  ]);
  const fixed = planDay([at('b', 0.2, { at: '10:00', mins: 50 }), at('c', 0.3), at('a', 0.1)], '10:00', 20, []);
  expect(fixed).toMatchObject([{ id: 'b', at: '10:00', mins: 50 }, { id: 'c' }, { id: 'a' }]);
  expect(planDay([at('b', 0.2)], '23:50', 20, [])).toContain('do not fit');
});

test('stops come back by their time under ids that stay, and people go by the name they share', () => {
  const stops = _sdNormalizeStops([
    { address: 'B', at: '11:00', id: 'x' },
    { at: '09:00' },
    { address: 'C' },
    { address: 'D', at: '1:30 PM' },
    { address: 'A', at: '9:30' },
  ]);
  expect(stops.map(({ address, at, mins }) => [address, at, mins])).toEqual([
    ['A', '09:30', 30],
    ['B', '11:00', 30],
    ['D', '13:30', 30],
    ['C', undefined, 30],
  ]);
  expect(_sdNormalizeStops(stops)).toEqual(stops);
  const couple = { name: 'Marcus & Ana Whitfield', zoneName: 'Whitfield Rudi Zadu' };
  const called = ['Ana and Marcus', 'Mr. and Mrs. Whitfield', 'the Whitfield family', 'Ana Lee', 'Andy'];
  expect(called.map((words) => goesBy(couple, words.replace('the ', '')))).toEqual([true, true, true, false, false]);
  const zoe = { name: 'Zoë O’Neill-Müller', zoneName: '' };
  expect(['zoe oneill', "o'neill", 'Mueller', 'O’Neil Mills'].map((words) => goesBy(zoe, words))).toEqual([true, true, true, false]);
  const person = (name: string) => ({ name, lastName: name.split(' ').at(-1)! });
  expect(namesTogether([person('A Lee'), person('b lee')])).toBe('A & b Lee');
  expect(namesTogether([person('A Lee'), person('B Lee'), person('C Lee')])).toBe('A, B & C Lee');
  expect(namesTogether([person('A Lee'), person('B Kim')])).toBe('A Lee & B Kim');
});

test('a new start moves every home of a day, and another home in a stop’s place is another stop', () => {
  const before: ShowingDay = {
    id: 'day',
    time: '10:00',
    zevirToken: 'z',
    stops: [
      { id: 'a', at: '10:00', address: '4 Elm St', listingId: 'elm' },
      { id: 'b', at: '11:30', address: '9 Oak Ave', listingId: 'oak' },
    ],
    confirm: { b: { status: 'confirmed' } },
    stopNotes: { b: 'Lockbox 4411' },
  };
  const changed = (more: Partial<ShowingDay>): ShowingDay => {
    const day = { ...before, ...more };
    shapeDay(day, before);
    return day;
  };
  const timesOf = ({ stops = [], time }: ShowingDay) => [time, ...stops.map(({ at }) => at)];
  expect(timesOf(changed({ time: '2:15 PM' }))).toEqual(['14:15', '14:15', '15:45']);
  expect(timesOf(changed({ time: '23:00' }))).toEqual(['10:00', '10:00', '11:30']);

  // Begun by hand, it has its hour before its first home, as lists show and sort it.
  const begun: ShowingDay = { id: 'begun', time: '10am' };
  shapeDay(begun);
  expect(begun.time).toBe('10:00');

  const [elm, oak] = before.stops!;
  const { stops, confirm, stopNotes, leftStops } = changed({ stops: [elm!, { ...oak!, address: '1 Fir Rd', listingId: 'fir' }] });
  const id = stops![1]!.id;
  expect([id === 'b', confirm, stopNotes, leftStops]).toMatchObject([
    false,
    { [id]: { status: 'to-ask' } },
    {},
    [{ id: 'b', listingId: 'oak' }],
  ]);
  // Lunch between two homes stays there, whichever others come and go.
  const fir = { id: 'c', at: '12:40', address: '1 Fir Rd', listingId: 'fir' };
  const lunches = (...homes: Stop[]): number[] => {
    const planned: ShowingDay = { ...before, stops: [elm!, oak!, fir], breaks: [{ kind: 'lunch', after: 2 }] };
    const day = { ...planned, stops: homes };
    shapeDay(day, planned);
    return day.breaks!.map(({ after }) => after);
  };
  const early = { id: 'd', at: '09:00', address: '3 Bay St' };
  expect([lunches(oak!, fir), lunches(early, elm!, oak!, fir), lunches(elm!, fir), lunches(elm!, oak!)]).toEqual([[1], [3], [1], []]);
  // The property that a listing is of is the same home.
  expect(changed({ stops: [elm!, { ...oak!, address: '9 Oak Avenue', listingId: 'oak-property' }] }).stops![1]!.id).toBe('b');
});

test('a day is created with its page, and what its buyers say there comes back once', async () => {
  await using world = await startWorld(features, ['ida@homes.example']);
  const [app] = world.installs;
  await app.api(installPack, { id: 'real_estate', sample: true });
  const { store } = app;
  const together = expect.stringMatching(/^(Ana & Marcus|Marcus & Ana) Whitfield$/) as string;
  const buyers = await app.api(dayBuyers, { q: 'whitfield' });
  const [buyer] = buyers.ok ? buyers.buyers : [];
  expect(buyer).toMatchObject({ name: together, zoneName: 'Whitfield Rudi Zadu' });
  for (const q of ['Ana Whitfield', 'marcus whitfield', 'Whitfield, Ana']) expect(await app.api(dayBuyers, { q })).toEqual(buyers);
  const found = await app.api(dayHomes, { q: 'cedar bend' });
  const homes = (found.ok ? found.homes : []).slice(0, 2);
  expect(homes).toHaveLength(2);
  const [river] = await store.find('on_market', { property: '402 River Road' });
  await store.patch('on_market', river!.id, { mlsNumber: 'R-7701' });
  for (const q of [
    '402 River Rd',
    '402 River Road, Cedar Bend, OR 97103',
    '402 River Road Unit 402, Cedar Bend, Oregon 97103, USA',
    'MLS# R-7701',
  ])
    expect(await app.api(dayHomes, { q }), q).toMatchObject({ homes: [{ id: river!.id }] });
  // Nobody asks themselves about a listing of their own.
  await store.put('contact', { id: 'vi', firstName: 'Vi', email: 'vi@other.example' });
  await store.patch('on_market', homes[1]!.id, { listingAgentRef: 'contact:vi' });
  const shown = await app.api(dayHomes, { ids: homes.map(({ id }) => id), q: '' });
  expect(shown.ok && shown.homes.slice(0, 2).map(({ asksAgent }) => asksAgent)).toEqual([false, true]);

  const picked = homes.map(({ id, type }, at) => ({ id, type, note: at ? '' : 'Lockbox 4411', confirm: true }));
  const date = '2999-05-04';
  const plan = { homes: picked, start: '10:00', mins: 25, breaks: [{ kind: 'lunch' as const, after: 1 }] };
  const proof = await app.api(createDay, { ...plan, contactIds: buyer!.contactIds, date });
  if (!proof.ok) throw new Error(proof.error);
  expect(proof).toMatchObject({
    who: together,
    homes: 2,
    breaks: 1,
    confirmAsked: 1,
    zevir: { ok: true, people: 2 },
    zone: { id: buyer!.zoneId },
  });
  const { dayId } = proof;
  const day = store.get('showing_day', dayId)!;
  expect(await app.api(comingDays, {})).toMatchObject({ count: 2 });

  // Their page shows the day, and nothing that is for the agent.
  const onPage = (): string => JSON.stringify(app.use(comingShowings).upcoming(buyer!.contactIds.map((id) => ({ id }))));
  expect(onPage()).toContain('Lunch');
  expect(onPage()).not.toContain('4411');
  // A home has its price of today there, and one that was sold says so.
  const [first, second] = homes.map(({ id }) => id);
  await store.patch('on_market', first!, { listPrice: 401_000 });
  await store.patch('on_market', second!, { listingStatus: 'Sold' });
  expect(onPage()).toMatch(/"price":"\$401,000"[^]*"price":"Sold"/);
  // So does the one on which they rate the homes.
  const ratingPage = async () => (await fetch(day.zevirPreviewUrl!)).text();
  await expect.poll(ratingPage).toMatch(/\$401,000[^]*Sold/);
  expect(JSON.stringify(await app.api(daySummary, { id: dayId }))).toMatch(/"\$401,000","isGone":false[^]*"Sold","isGone":true/);
  await store.patch('on_market', second!, { listingStatus: 'Active' });
  const stopId = day.stops![0]!.id;
  expect(await app.api(confirmStop, { id: dayId, stopId: 'other', status: '' })).toMatchObject({ ok: false, error: 'No such stop.' });
  expect(await app.api(confirmStop, { id: dayId, stopId, status: 'odd' })).toMatchObject({ status: 'to-ask' });

  const idOf = (firstName: string): string => buyer!.contactIds.find((id) => store.get('contact', id)?.firstName === firstName)!;
  const [anaId, marcusId] = [idOf('Ana'), idOf('Marcus')];
  const keyOf = (id: string): string => new URL(day.zevirLinks![id]!).searchParams.get('p')!;
  const rate = (person: string, answers: object, note = '') =>
    world.post('/showings/rate', { zevir: day.zevirToken, person, stop: stopId, answers, note });
  expect(await rate('somebody-else', {})).toMatchObject({ ok: false });
  expect(await rate(keyOf(anaId), { how_interested_are_you: 'want_it', the_price_is: 'made up' }, 'Bright')).toEqual({ ok: true });
  expect(await rate(keyOf(marcusId), { how_interested_are_you: 'not_for_us' })).toEqual({ ok: true });
  await pullAnswers(app);
  await rate(keyOf(marcusId), { how_interested_are_you: 'maybe' });
  await pullAnswers(app);
  const said = await store.find('showing', { showingDayId: dayId });
  expect(said.map(({ buyer, interestLevel, feedback }) => [buyer, interestLevel, feedback]).toSorted()).toEqual([
    ['Ana Whitfield', 'Want it', 'Bright'],
    ['Marcus Whitfield', 'Maybe', ''],
  ]);
  for (const id of [anaId, day.stops![0]!.listingId!])
    expect(store.getLinked(id)).toContain(said.find(({ buyer }) => buyer === 'Ana Whitfield')?.id);
  expect(store.get('on_market', day.stops![0]!.listingId!)?.sdFeedback).toMatchObject({
    structured: { n: 2, byField: { how_interested_are_you: { counts: { want_it: 1, maybe: 1 } } } },
    narrative: [{ text: 'Bright' }],
  });
  expect(await app.use(showingFeedback)._sdDayFeedback(dayId)).toMatchObject({ live: true, score: 75 });

  // Taken off the list, its page takes no answers, also where a new price was on its way there; a day that is gone is told apart.
  await store.patch('on_market', first!, { listPrice: 402_000 });
  expect(await app.api(clearZevirs, { ids: [dayId, 'gone'] })).toMatchObject({ done: [dayId], failed: [{ id: 'gone' }] });
  expect(await rate(keyOf(anaId), {})).toMatchObject({ ok: false });
  const at = expect.stringMatching(/^\d{4}-/) as string;
  expect(await app.api(zevirDays, {})).toMatchObject({ days: [{ id: dayId, zevirClosedAt: at, zevirClearedAt: at }] });
  await app.api(publishDay, { recordId: dayId });
  expect(await app.api(zevirDays, {})).toMatchObject({ days: [{ zevirClosedAt: '', zevirClearedAt: '' }] });

  expect(await app.api(unpublishDay, { id: dayId })).toEqual({ ok: true });
  expect(await rate(keyOf(anaId), {})).toMatchObject({ ok: false });
  const again = await app.api(publishDay, { recordId: dayId });
  expect(again).toMatchObject({ ok: true, zevir: day.zevirToken, links: day.zevirLinks });
  // The app stopped before it had written down what the service answered.
  await app.store.patch('showing_day', dayId, { zevirToken: undefined });
  expect(await app.api(publishDay, { recordId: dayId })).toMatchObject({ zevir: day.zevirToken });
  expect(await app.api(daySummary, { id: dayId })).toMatchObject({
    phase: 'before',
    zevir: { live: true },
    route: [{ n: 1, note: 'Lockbox 4411' }, { kind: 'break' }, { n: 2 }],
  });

  // A question that is asked no more stands on the page until that is updated.
  const published = store.get('showing_day', dayId)!.questions!;
  const isBehind = async () => (await app.api(daySummary, { id: dayId })) as { zevir?: { behind?: boolean } };
  expect((await isBehind()).zevir?.behind).toBe(false);
  await store.patch('showing_day', dayId, { questions: published.slice(1) });
  expect((await isBehind()).zevir?.behind).toBe(true);
  await store.patch('showing_day', dayId, { questions: published });

  // What an agent confirmed for another day is asked anew, and a day that is called off takes no more answers.
  await app.api(confirmStop, { id: dayId, stopId, status: 'confirmed' });
  const asked = { id: 'plan', kind: 'qvl.itinerary', status: 'pending', entityType: 'showing_day', entityId: dayId, at: '2999-05-03' };
  await store.put('automation_pending', asked as object as { id: string });
  await store.patch('showing_day', dayId, { date: '2999-05-11' });
  const moved = store.get('showing_day', dayId)!;
  expect([moved.name, moved.confirm?.[stopId]?.status]).toEqual([expect.stringMatching(/ — Sat, May 11$/), 'to-ask']);
  expect(moved.zevirShows).not.toBe(toldOnPage(moved));
  await expect.poll(() => store.get('automation_pending', 'plan')?.status).toBe('expired');
  expect(await rate(keyOf(anaId), {})).toEqual({ ok: true });

  // A buyer who is merged with another contact changes the rating that they gave, by the old link and by the new one.
  await store.put('contact', { id: 'Cont-again', firstName: 'Marcus', lastName: 'Whitfield' });
  await app.use(merges).merge({ type: 'contact', keepId: 'Cont-again', mergeIds: [marcusId] });
  await app.api(publishDay, { recordId: dayId });
  const linkNow = store.get('showing_day', dayId)!.zevirLinks!['Cont-again']!;
  expect(await rate(new URL(linkNow).searchParams.get('p')!, { how_interested_are_you: 'want_it' })).toEqual({ ok: true });
  await pullAnswers(app);
  const saidNow = await store.find('showing', { showingDayId: dayId });
  expect(saidNow.flatMap(({ buyer, interestLevel }) => (buyer === 'Marcus Whitfield' ? interestLevel : []))).toEqual(['Want it']);

  // What is said of a home that has just left the day is kept with that home.
  const [gone, ...rest] = store.get('showing_day', dayId)!.stops!;
  await store.patch('showing_day', dayId, { stops: rest });
  expect(await rate(keyOf(anaId), { how_interested_are_you: 'not_for_us' })).toEqual({ ok: true });
  await pullAnswers(app);
  expect(await store.find('showing', { listingId: gone!.listingId!, buyer: 'Ana Whitfield' })).toMatchObject([
    { interestLevel: 'Not for us' },
  ]);

  await store.patch('showing_day', dayId, { status: 'Cancelled' });
  await expect.poll(() => rate(keyOf(anaId), {})).toMatchObject({ ok: false });
});
