import { expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { listings } from '#packs/homes/server/door.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { daySummary } from '../shared/day-flow.ts';
import { dayPageKept, publishDay } from '../shared/showing-day.ts';
import { fileRatings } from './ratings/answers.ts';
import { _sdItineraryMd, _sdLogShown, _sdOwnDay } from './day-records.ts';

async function start(): Promise<TestApp> {
  const app = await startTestApp(features);
  await app.saveConfig({ userName: 'Ida Berg', userEmail: 'ida@homes.example' });
  await app.api(installPack, { id: 'real_estate', sample: true });
  return app;
}

test('a day is the user’s own, who never comes along; what was shown is noted once on the home and its listing', async () => {
  const app = await start();
  const [day] = app.store.getAll('showing_day');
  const me = (await app.use(listings)._bzMe())!;
  await app.store.put('company', { id: 'firm', companyName: 'Berg Homes' });
  await app.store.patch('contact', me.id, { companyId: 'firm' });
  await app.store.link(day!.id, me.id);
  expect(await _sdOwnDay(app, app.loadConfig(), day!)).toEqual({ changed: true, linked: 1 });
  expect(day).toMatchObject({ agentContactId: me.id, agencyId: 'firm' });
  expect(app.store.getLinked(day!.id)).not.toContain(me.id);
  expect(await _sdOwnDay(app, app.loadConfig(), { id: 'booked', hosted: {} })).toEqual({ linked: 0 });

  const [stop] = day!.stops!;
  for (let time = 0; time < 2; time += 1) expect(await _sdLogShown(app, day!, stop!, ['Ana', 'Marcus'])).toBe(2);
  const notes = (await app.store.find('note', { kind: 'shown' })).filter((note) => Object(note).showingDayId === day!.id);
  expect(notes.map(({ entityType }) => entityType).toSorted()).toEqual(['on_market', 'property']);
  expect(notes[0]).toMatchObject({ text: 'Shown — Ana + Marcus — Cedar Bend · 10:00 AM\nAna, Marcus' });
  // Whoever is kept to oneself is named to no colleague on the homes that they saw.
  await app.store.patch('showing_day', day!.id, { teamSyncOff: undefined });
  await app.store.put('contact', { id: 'private', firstName: 'Lou', teamSyncOff: true });
  const isKept = async (): Promise<unknown[]> => {
    await _sdLogShown(app, app.store.get('showing_day', day!.id)!, stop!, ['Lou']);
    return notes.map(({ id }) => app.store.get('note', id)?.teamSyncOff);
  };
  const linked = app.store.getLinked(day!.id).filter((id) => app.store.get('contact', id));
  for (const id of linked) await app.store.patch('contact', id, { teamSyncOff: undefined });
  expect(await isKept()).toEqual([undefined, undefined]);
  await app.store.link(day!.id, 'private');
  expect(await isKept()).toEqual([true, true]);
  expect(_sdItineraryMd(day!, [{ id: 'x', at: '13:30', address: '1 Elm', headline: 'Corner lot', price: '350000' }, { id: 'y' }])).toBe(
    '**1:30 PM — 1 Elm**\nCorner lot · $350,000\n\n**A stop**',
  );
  await app.close();
});

test('the agent that a home is given later hears of the day that held it, in place of the one before', async () => {
  const app = await start();
  const day = (await app.store.find('showing_day', { name: 'Ana + Marcus — Cedar Bend' }))[0]!;
  const [own, typed] = day.stops!;
  await app.store.patch('showing_day', day.id, {
    stops: [
      { ...own!, agentContactId: 'dana' },
      { ...typed!, agentContactId: '' },
    ],
  });
  const agentsAfter = async (agent: string): Promise<unknown[]> => {
    await Promise.all([own, typed].map((stop) => app.store.patch('on_market', stop!.listingId!, { listingAgentRef: `contact:${agent}` })));
    return app.store.get('showing_day', day.id)!.stops!.map(({ agentContactId }) => agentContactId);
  };
  // The home was confirmed by phone, before anybody was on file.
  await app.store.patch('showing_day', day.id, { confirm: { [typed!.id]: { status: 'confirmed', at: '1' } } });
  const state = (): unknown => app.store.get('showing_day', day.id)!.confirm?.[typed!.id]?.status;
  await expect.poll(() => agentsAfter('vi')).toEqual(['dana', 'vi']);
  expect(state()).toBe('confirmed');
  await expect.poll(() => agentsAfter('bo')).toEqual(['dana', 'bo']);
  expect(state()).toBe('to-ask');
  await app.close();
});

test('a home that was rated before its day counts as shown once the day is there', async () => {
  const app = await start();
  const day = (await app.store.find('showing_day', { name: 'Ana + Marcus — Cedar Bend' }))[0]!;
  const shown = async (at: string, stop: number): Promise<unknown[]> => {
    app.now = () => Date.parse(at);
    const said = { zevir: '', person: 'ana', at: new Date(app.now()).toISOString(), answers: {}, note: 'Bright' };
    await fileRatings(app, day, [{ ...said, stop: day.stops![stop]!.id }]);
    const notes = await app.store.find('note', { kind: 'shown', entityType: 'property' });
    return notes.flatMap((note) => (Object(note).showingDayId === day.id ? Object(note).stopId : [])).toSorted();
  };
  const ids = day.stops!.map(({ id }) => id);
  expect(await shown('2020-01-01T12:00', 0)).toEqual([]);
  expect(await shown(`${day.date}T12:00`, 1)).toEqual([ids[0], ids[1]].toSorted());
  await app.close();
});

test('a day whose homes have no times is not over by the morning, and one without a date is still to come', async () => {
  const app = await start();
  const day = { stops: [{ id: 's', address: '1 Elm' }] };
  const phaseOf = async (date: string, at = ''): Promise<unknown> => {
    await app.store.put('showing_day', { id: 'D', ...day, date, stops: [{ ...day.stops[0]!, at }] });
    const summary = await app.api(daySummary, { id: 'D' });
    return summary.ok && summary.phase;
  };
  app.now = () => new Date(2031, 4, 3, 15, 0).getTime();
  const today = localDay(new Date(app.now()));
  expect([await phaseOf(today), await phaseOf(''), await phaseOf(today, '10:00'), await phaseOf('2031-05-02')]).toEqual([
    'during',
    'before',
    'after',
    'after',
  ]);
  await app.close();
});

test('of their own listings the user is told that nobody has to be asked', async () => {
  const app = await start();
  const me = (await app.use(listings)._bzMe())!.id;
  const stops = [me, 'other'].map((agentContactId, at) => ({ id: `s${at}`, address: `${at} Elm`, agentContactId }));
  await app.store.put('showing_day', { id: 'D', date: '2999-05-02', stops });
  expect(await app.api(daySummary, { id: 'D' })).toMatchObject({ route: [{ isOwn: true }, { isOwn: false }] });
  await app.close();
});

test('a page that a colleague published is kept with them: it is said so, and not published a second time', async () => {
  const app = await start();
  const day = { id: 'theirs', date: '2030-01-05', stops: [{ id: 's', address: '1 Elm St' }], pageInstallId: 'inst_colleague' };
  await app.store.put('showing_day', { ...day, zevirLinks: { ana: 'https://pages.example/zevir.html?p=1' } });
  const said = expect.stringContaining('A colleague published this day’s page') as string;
  expect(await app.api(dayPageKept, { id: 'theirs' })).toMatchObject({ kept: said });
  expect(await app.api(publishDay, { recordId: 'theirs' })).toMatchObject({ ok: false, error: said });
  await app.close();
});
