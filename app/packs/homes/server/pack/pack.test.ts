import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { tableName } from '#core/shared/records.ts';
import { features } from '#features.server.ts';
import { saveType } from '#book/records/shared/type-routes.ts';
import { exportPack, installPack } from '#packs/registry/shared/pack.ts';
import { buyers, listings } from '../door.ts';

test('the pack with its example gives the user homes of their own, and a couple its page and its day', async () => {
  const app = await startTestApp(features);
  await app.saveConfig({ userName: 'Ida Berg', userEmail: 'ida@homes.example' });
  // A type made earlier from the ready-made one knows nothing of places.
  await app.api(saveType, { type: 'property', label: 'Houses', fields: ['name', 'address'] });
  expect(await app.api(installPack, { id: 'real_estate', sample: true })).toMatchObject({ ok: true, extended: ['property'], dropped: [] });
  const exported = await app.api(exportPack, { id: 'mine', types: 'property,on_market,offer' });
  expect(exported).toMatchObject({ pack: { types: [{ isPlace: true, label: 'Houses' }, { isPlace: true }, { label: 'Offers' }] } });

  const { _agentCarriedTypes, onOffer, _bzMe, _reContactRoles } = app.use(listings);
  expect(_agentCarriedTypes().map(({ type, key, side }) => `${type}.${key} ${side}`)).toEqual([
    'on_market.listingAgent carries',
    'offer.buyerAgent brought',
    'transaction.coAgent other',
  ]);
  expect(onOffer().map(({ type }) => type)).toEqual(['on_market']);

  const me = await _bzMe();
  expect(me).toMatchObject({ firstName: 'Ida', lastName: 'Berg' });
  const own = await app.store.find('on_market', { listingAgentRef: `contact:${me?.id}` });
  expect(own).toHaveLength(4);
  expect(app.store.get('property', own[0]?.propertyRef?.replace('property:', '') ?? '')).toMatchObject({ address: own[0]?.property });
  const [[day], [zone]] = [app.store.getAll('showing_day'), app.store.getAll('buyer_zone')];
  expect(day?.stops).toHaveLength(3);
  const namesOn = (id = ''): string[] =>
    app
      .use(buyers)
      ._bzBuyers(id)
      .map(({ name }) => name)
      .toSorted();
  expect([namesOn(day?.id), namesOn(zone?.id)]).toEqual([
    ['Ana Whitfield', 'Marcus Whitfield'],
    ['Ana Whitfield', 'Marcus Whitfield'],
  ]);
  const titles = { corporate: 'Senior Buyer', plural: 'First-time homebuyers', team: 'Buyer Agent' };
  for (const [id, jobTitle] of Object.entries(titles)) await app.store.put('contact', { id, firstName: id, jobTitle });
  const roles = await _reContactRoles();
  expect(Object.keys(titles).map((id) => roles.get(id))).toEqual([undefined, ['buyer'], ['agent']]);
  const [dana] = await app.store.find('contact', { lastName: 'Kessler' });
  expect([roles.get(dana?.id ?? ''), roles.get(me?.id ?? '')]).toEqual([['agent'], ['agent']]);

  const counts = (): number[] => ['contact', 'on_market', 'showing_day', 'buyer_zone'].map((type) => app.store.count(tableName(type)));
  const before = counts();
  await app.api(installPack, { id: 'real_estate', sample: true });
  expect(counts()).toEqual(before);
  await app.close();
});
