import { expect, onTestFinished, test } from 'vitest';
import { startTestApp } from '#core/server/testing.ts';
import { features } from '#features.server.ts';
import { brandKitOf, brandKits, removeBrandKit, saveBrandKit, type BrandKit } from '../shared/brand-kit.ts';

test('one kit is the default, a save keeps what it does not name, and no kit carries foreign styles', async () => {
  const app = await startTestApp(features);
  onTestFinished(() => app.close());
  const logoBase64 = 'data:image/png;base64,AAAA';
  const save = async (kit: object): Promise<BrandKit> => ((await app.api(saveBrandKit, { kit })) as { kit: BrandKit }).kit;
  const first = await save({ name: '', isDefault: true, logoBase64 });
  expect(first).toMatchObject({ name: 'Untitled', primaryColor: '#0066cc', logoBase64 });
  const second = await save({ name: 'Quill', isDefault: true });
  expect(await save({ id: first.id, footerText: 'Quill Ltd' })).toMatchObject({ isDefault: false, logoBase64, footerText: 'Quill Ltd' });
  for (const kit of [
    { primaryColor: 'red' },
    { fontFamily: 'Arial; background: url(x)' },
    { logoBase64: 'https://x.example/l.png' },
    { id: 'gone' },
  ])
    expect(await app.api(saveBrandKit, { kit })).toMatchObject({ ok: false });
  const { kits } = (await app.api(brandKits, {})) as { kits: BrandKit[] };
  expect([brandKitOf(kits, first.id)?.id, brandKitOf(kits, 'gone')?.id]).toEqual([first.id, second.id]);
  await app.api(removeBrandKit, { id: second.id });
  expect(app.store.count('brand')).toBe(1);
});
