import { expect, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { homePhotos, thumbAddress } from '../shared/photos.ts';

const png = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAoAAAAKCAIAAAACUFjqAAAAEklEQVR4nGNQOGWBBzGMSmNBAPHmb9Nq+rxuAAAAAElFTkSuQmCC', 'base64');

test('a home shows its photos in their order, else those of its other record; one linked record with photos is offered', async () => {
  const app = await startTestApp(features);
  await app.api(installPack, { id: 'real_estate' });
  await app.store.put('property', { id: 'P', address: '1 Elm' });
  await app.store.put('on_market', { id: 'L', propertyRef: 'property:P', property: '1 Elm', listingStatus: 'Active' });
  // However many papers it has.
  for (const filename of ['a', 'b', 'c', 'd', 'e', 'f'])
    await app.use(documentFiling).file({ entityType: 'on_market', entityId: 'L', filename, mimeType: 'text/plain' }, Buffer.from(filename));
  await app.store.link('L', 'P');
  const photo = async (entityType: string, entityId: string, at: number): Promise<string> =>
    (
      await app
        .use(documentFiling)
        .file({ entityType, entityId, filename: `${entityId}${at}.png`, mimeType: 'image/png' }, png, { uploadedAt: `2030-01-0${at}` })
    ).id;
  const ofProperty = [await photo('property', 'P', 1), await photo('property', 'P', 2)];
  // An offer that somebody photographed shows no home.
  const offer = { entityType: 'property', entityId: 'P', filename: 'Counter-offer.png', mimeType: 'image/png' };
  ofProperty.unshift((await app.use(documentFiling).file(offer, png, { uploadedAt: '2029-01-01' })).id);
  const shown = async (type: string, id: string) => {
    const answer = await app.api(homePhotos, { type, id });
    if (!answer.ok) throw new Error(answer.error);
    return { own: answer.own.map((one) => one.id), borrowed: answer.borrowed.map((one) => one.id), source: answer.source };
  };
  // Where nobody chose an order, the newest comes first.
  const source = { type: 'property', id: 'P', name: '1 Elm' };
  expect(await shown('on_market', 'L')).toEqual({
    own: [],
    borrowed: ofProperty.slice(1).toReversed(),
    source: expect.objectContaining(source),
  });
  const ofListing = [await photo('on_market', 'L', 1), await photo('on_market', 'L', 2), await photo('on_market', 'L', 3)];
  await app.store.patch('on_market', 'L', { photoOrder: ['gone', ofListing[1]!] });
  expect(await shown('on_market', 'L')).toMatchObject({ own: [ofListing[1], ofListing[2], ofListing[0]], borrowed: [] });

  const picture = await app.request(thumbAddress('on_market', 'L'));
  expect([picture.status, picture.headers.get('content-type')]).toEqual([200, 'image/png']);
  expect((await app.request(thumbAddress('on_market', 'none'))).status).toBe(404);

  for (const id of ofProperty) await app.use(documentFiling).remove(id);
  expect(await shown('property', 'P')).toMatchObject({ own: [], borrowed: [ofListing[1], ofListing[2], ofListing[0]] });
  // Listed anew, it is shown as it is offered now.
  await app.store.patch('on_market', 'L', { listingStatus: 'Expired' });
  await app.store.put('on_market', { id: 'L2', propertyRef: 'property:P', property: '1 Elm', listingStatus: 'Active' });
  const ofOffer = await photo('on_market', 'L2', 4);
  expect(await shown('property', 'P')).toMatchObject({ borrowed: [ofOffer] });
  await app.close();
});
