import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { createBuyerZone, zoneForDay } from '#packs/homes/shared/buyer-zone.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { daySummary } from '../shared/day-flow.ts';
import { questionBank, saveQuestionBank } from '../shared/questions.ts';

test('the user’s questions are kept in their order, under keys that stay', async () => {
  const app = await startTestApp(features);
  const bank = await app.api(questionBank, {});
  expect(bank.ok && bank.bank.every(({ on }) => on)).toBe(true);
  const own = [
    { key: 'price', label: 'The price is', kind: 'chips', options: [{ v: 'good', l: 'Fair' }, { l: 'Too high' }], on: false },
    { label: 'The price is', kind: 'scale', max: 40 },
    { label: 'No choices', kind: 'chips' },
  ];
  const saved = await app.api(saveQuestionBank, { bank: own });
  expect(saved).toMatchObject({
    bank: [{ key: 'price', on: false, options: [{ v: 'good', l: 'Fair' }, { v: 'too_high' }] }, { max: 5 }],
  });
  expect(await app.api(questionBank, {})).toEqual(saved);
  await app.close();
});

test('the people of a day share one page: theirs, which the others join, else a new one', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: false });
  for (const id of ['ana', 'marcus', 'kim']) await app.store.put('contact', { id, firstName: id, lastName: 'Whitfield' });
  await app.store.put('showing_day', { id: 'day', name: 'A day' });
  const ask = (more: object) => app.api(zoneForDay, { id: 'day', ...more });
  expect(await ask({ ensure: '1' })).toMatchObject({ zone: null, created: false });
  await app.store.link('day', 'ana');
  expect(await ask({})).toMatchObject({ zone: null, created: false });
  const made = await ask({ ensure: '1' });
  expect(made).toMatchObject({ created: true, joined: [], zone: { live: false } });
  await app.store.link('day', 'marcus');
  const zone = { id: made.ok && made.zone?.id };
  expect(await ask({})).toMatchObject({ zone, joined: [] });
  expect(await ask({ ensure: '1' })).toMatchObject({ zone, created: false, joined: [{ id: 'marcus' }] });
  expect(await ask({ ensure: '1' })).toMatchObject({ zone, joined: [] });
  expect(app.store.getAll('buyer_zone')).toHaveLength(1);

  // They bought, and look for a home again years later.
  await app.store.patch('buyer_zone', String(zone.id), { status: 'Archived' });
  const next = await ask({ ensure: '1' });
  expect(next).toMatchObject({ created: true, joined: [] });
  const again = { id: next.ok && next.zone?.id };
  expect(again.id).not.toBe(zone.id);
  expect(await app.api(daySummary, { id: 'day' })).toMatchObject({ zone: again });
  expect(await app.api(createBuyerZone, { contactIds: ['ana', 'marcus'] })).toMatchObject(again);
  await app.close();
});
