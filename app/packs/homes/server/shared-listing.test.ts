import { expect, test } from 'vitest';
import { askSelf } from '#core/server/own-route.ts';
import { features } from '#features.server.ts';
import { documentFiling } from '#book/documents/server/door.ts';
import { _SHARE_DOC_BYTES_MAX } from '#book/documents/shared/document.ts';
import { installPack } from '#packs/registry/shared/pack.ts';
import { transport } from '#team/sharing/server/door.ts';
import { acceptRoom, createRoom, restoreRoom, stopRoom } from '#team/sharing/shared/share-routes.ts';
import { startWorld } from '../../../../services/cloud/testing.ts';
import { homePhotos } from '../shared/photos.ts';

const png = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAoAAAAKCAIAAAACUFjqAAAAEklEQVR4nGNQOGWBBzGMSmNBAPHmb9Nq+rxuAAAAAElFTkSuQmCC', 'base64');

test('a listing is shared with its home and their photos, and nothing of its owner', async () => {
  await using world = await startWorld(features, ['ann@quill.example', 'ben@birch.example']);
  const [ann, ben] = world.installs;
  for (const app of [ann, ben]) {
    await app.api(installPack, { id: 'real_estate' });
    await app.use(transport).takeIn({ fresh: true });
  }
  const home = { name: '12 Main Street', address: '12 Main Street', beds: 3, owner: 'Walter Odell', ownerMail: 'PO Box 9' };
  await ann.store.put('property', { id: 'P', city: 'Cedar Bend', zip: '97001', ...home });
  await ann.store.put('contact', { id: 'walter', firstName: 'Walter', lastName: 'Odell' });
  const ofSeller = { seller: 'Walter Odell', sellerRef: 'contact:walter', lockboxCode: '2280', buyerFits: 7 };
  const sold = { name: '12 Main Street — Listing', property: '12 Main Street', propertyRef: 'property:P', listPrice: 450_000 };
  await ann.store.put('on_market', { id: 'L', ...sold, ...ofSeller });
  const photo = { entityType: 'property', entityId: 'P', mimeType: 'image/png' };
  // One that is damaged, and too large to go as it is, holds back none of the others.
  await ann.use(documentFiling).file({ ...photo, filename: 'Damaged.png' }, Buffer.alloc(_SHARE_DOC_BYTES_MAX + 2048, 1));
  for (const name of ['Front', 'Kitchen']) await ann.use(documentFiling).file({ ...photo, filename: `${name}.png` }, png);
  // A home of the same address in another town is another home.
  await ben.store.put('property', { id: 'other', name: '12 Main Street', city: 'Mill Lake' });
  await ben.store.put('property', { id: 'same', name: '12 Main Street', city: 'Cedar Bend Village', zip: '97001-4410' });

  const recipientMeta = [{ id: 'ben', label: 'Ben', email: 'ben@birch.example', name: 'Ben', invite: false }];
  const share = { rootType: 'on_market', rootId: 'L', includeContactIds: [], recipientContactIds: [], recipientMeta, message: '' };
  const { roomId } = await askSelf(ann, createRoom, { ...share, draft: false });
  await ben.use(transport).takeIn({ fresh: true });
  const itemsAtBen = () => ben.store.get('shared_room', roomId)?.nodes?.map(({ label }) => label);
  const first = itemsAtBen();
  // One that was stopped and allowed again comes as it did before.
  await ann.api(stopRoom, { roomId });
  await ben.use(transport).takeIn({ fresh: true });
  await ann.api(restoreRoom, { roomId });
  await ben.use(transport).takeIn({ fresh: true });
  expect(itemsAtBen()).toEqual(first);
  const room = JSON.stringify(ben.store.get('shared_room', roomId));
  expect(room).toContain('450000');
  expect(room).not.toMatch(/Odell|walter|lockbox|buyerFits/);
  await ben.api(acceptRoom, { roomId, copyToOwn: true, merge: true });

  const [listing] = ben.store.getAll('on_market');
  const copy = ben.store.get('property', String(listing?.propertyRef).replace('property:', ''));
  expect(copy).toMatchObject({ id: 'same', address: '12 Main Street', city: 'Cedar Bend Village', beds: 3 });
  expect(ben.store.get('property', 'other')).toMatchObject({ city: 'Mill Lake' });
  const photos = (await ben.api(homePhotos, { type: 'on_market', id: listing!.id })) as { own: { filename: string }[] };
  expect(photos.own.map(({ filename }) => filename)).toEqual(['Kitchen.png', 'Front.png']);
});
