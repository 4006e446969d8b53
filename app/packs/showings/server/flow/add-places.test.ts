import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { addPlaces } from '../../shared/add-to-day.ts';

test('homes go to the end of a day, each once, and those who come are linked to it', async () => {
  const app = await startTestApp(features);
  const { store } = app;
  await app.api(installPack, { id: 'real_estate' });
  await store.put('contact', { id: 'C', firstName: 'Ana' });
  for (const id of ['a', 'b', 'c']) await store.put('on_market', { id, property: `${id} Elm`, listPrice: 450_000 });
  await store.put('property', { id: 'P', address: '1 Oak' });
  await store.put('showing_day', {
    id: 'D',
    date: '2999-01-02',
    stops: [{ id: 's', address: 'a Elm', listingId: 'a', at: '10:00', mins: 30 }],
  });
  const sent = { dayId: 'D', type: 'on_market', ids: ['a', 'b', 'b'], contactIds: ['C', 'gone'] };
  expect(await app.api(addPlaces, sent)).toMatchObject({ ok: true, added: 1, people: 1, published: false });
  expect(await app.api(addPlaces, sent)).toMatchObject({ added: 0, people: 0 });
  expect(await app.api(addPlaces, { ...sent, type: 'property', ids: ['P'] })).toMatchObject({ added: 1 });
  expect(store.get('showing_day', 'D')?.stops).toMatchObject([
    { id: 's', listingId: 'a' },
    { listingId: 'b', address: 'b Elm', price: '450000', at: '10:45' },
    { listingId: 'P', address: '1 Oak', at: '11:30' },
  ]);
  // A day that was begun by hand keeps its hour.
  await store.put('showing_day', { id: 'E', date: '2999-01-03', time: '2pm' });
  await app.api(addPlaces, { ...sent, dayId: 'E' });
  expect(store.get('showing_day', 'E')).toMatchObject({ time: '14:00', stops: [{ at: '14:00' }, { at: '14:45' }] });
  await store.put('showing_day', { id: 'F', date: '2999-01-03', time: '2pm' });
  await store.patch('showing_day', 'F', { stops: [{ id: 'f', address: '1 Elm' }] });
  expect(store.get('showing_day', 'F')).toMatchObject({ time: '14:00', stops: [{ at: '14:00' }] });
  expect(store.getLinked('D')).toEqual(['C']);
  expect(await app.api(addPlaces, { ...sent, ids: ['c', 'none'] })).toMatchObject({ ok: false });
  expect(store.get('showing_day', 'D')?.stops).toHaveLength(3);
  await app.close();
});
