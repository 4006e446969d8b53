import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { rooms } from '#zones/hub/server/door.ts';

test('an old page of a lost computer that doesn’t say whose it is finds its buyer or its home by the title', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate', sample: false });
  const zones = app
    .gather('handOver')
    .flat()
    .find(({ kind }) => kind === 'zone')!;
  await app.store.put('buyer_zone', { id: 'Zone-1', name: 'The Whitfields' });
  await app.store.put('property', { id: 'Home-1', address: '18 Juniper Lane' });
  const pages = { buyer: 'the whitfields', seller_zone: '18 Juniper Lane' };
  for (const [at, [kind, title]] of Object.entries(pages).entries()) {
    Object.assign(app.use(rooms), { _roomFnCall: () => Promise.resolve({ payload: { kind, title }, meta: {} }) });
    const inheritance = { from: 'lost', firstAt: app.now(), ownPages: 0 };
    expect(await zones.take(app, String(at).repeat(32), inheritance)).toBe('took');
  }
  const taken = (await app.store.find('prospect_room', { handedFrom: 'lost' })).map(({ entityType, entityId }) => [entityType, entityId]);
  expect(taken.toSorted()).toEqual([
    ['buyer_zone', 'Zone-1'],
    ['seller_zone', 'Home-1'],
  ]);
  await app.close();
});
