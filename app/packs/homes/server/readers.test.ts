// What the pack's own features write, read by the general ones.
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestApp, type TestApp } from '#core/server/testing.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { textableHomes } from '#outreach/texts/shared/routes.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { startZone } from '../shared/start-routes.ts';
import { _reContextForAI } from './ai-context.ts';
import { briefLines } from './brief-lines.ts';

let app: TestApp;
beforeAll(async () => {
  app = await startTestApp(features);
  await app.saveConfig({ userName: 'Ida Berg', userEmail: 'ida@homes.example' });
  await app.api(installPack, { id: 'real_estate', sample: true });
});
afterAll(() => app.close());

test('what buyers said of a home is told in words to the brief, the AI and their agent', async () => {
  const [condo] = await app.store.find('on_market', { property: '310 Fern Street 2C' });
  const lines = await briefLines('on_market', condo as unknown as AnyRecord, app);
  expect(lines).toContain('SHOWINGS: 2 booked, 2 held.');
  expect(lines.join('\n')).toMatch(/ {2}Ana Whitfield on [\d-]+: How interested are you\?: Maybe, .* · “The balcony!”/);
  expect(await _reContextForAI('on_market', condo!.id, app)).toMatch(/=== LISTINGS ===\n.*\n.*\n.*pooled from 2 showings/);

  const [zone] = app.store.getAll('buyer_zone');
  const read = await app.api(startZone, { id: zone!.id });
  const said = read.ok ? read.feedback.find(({ thoughts }) => thoughts === 'The balcony!') : undefined;
  expect(said).toMatchObject({ interest: 'Maybe', rows: [{ label: 'The price is', value: 'A good price' }, {}, {}] });
});

test('a home on offer is texted as its listing', async () => {
  const answer = await app.api(textableHomes, {});
  const types = answer.ok ? answer.homes.filter(({ label }) => label === '18 Juniper Lane').map(({ type }) => type) : [];
  expect(types).toEqual(['on_market']);
});

test('an open house has one day and one pair of hours, whichever screen changes them', async () => {
  const type = tableName('open_house');
  const [house] = await app.store.find(type);
  const read = (): unknown[] => {
    const now = app.store.get(type, house!.id) as AnyRecord;
    return ['date', 'openHouseDate', 'time', 'startTime', 'endTime'].map((field) => now[field]);
  };
  await app.store.patch(type, house!.id, { openHouseDate: '2030-05-04', time: '1:00 PM – 3:00 PM' } as object);
  expect(read()).toEqual(['2030-05-04', '2030-05-04', '1:00 PM – 3:00 PM', '13:00', '15:00']);
  await app.store.patch(type, house!.id, { date: '2030-05-11', startTime: '2 PM' } as object);
  expect(read()).toEqual(['2030-05-11', '2030-05-11', '2:00 PM – 3:00 PM', '2 PM', '15:00']);
});
