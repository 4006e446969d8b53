import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { contactPhotos, savePhoto } from '../shared/photo-routes.ts';

test('pictures stand apart from their contacts; only pictures are taken', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  await app.store.put('contact', { id: 'p1', firstName: 'Ada' });
  const photo = 'data:image/jpeg;base64,AAAA';
  expect(await app.api(savePhoto, { id: 'p1', photo })).toEqual({ ok: true, photo });
  for (const wrong of [
    { id: 'p1', photo: 'javascript:alert(1)' },
    { id: 'p1', photo: 'data:image/svg+xml;base64,AAAA' },
    { id: 'gone', photo },
  ]) {
    expect(await app.api(savePhoto, wrong)).toMatchObject({ ok: false });
  }
  expect([await app.api(contactPhotos, {}), app.store.get('contact', 'p1')]).toMatchObject([
    { photos: { p1: photo } },
    { firstName: 'Ada' },
  ]);
  for (let again = 0; again < 2; again++) expect(await app.api(savePhoto, { id: 'p1', photo: '' })).toEqual({ ok: true, photo: '' });
  expect(await app.api(contactPhotos, {})).toEqual({ ok: true, photos: {} });
});
