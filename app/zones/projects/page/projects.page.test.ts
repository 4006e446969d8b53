import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';

openFrame();
serve({ '/api/documents/bytes': {} });
const { _zvPzFillPhotos } = await import('./handlers.ts');

test('pictures of a site go into the page that is open still, and into no other', async () => {
  const photos = ['a', 'b'].map((id) => ({ id, filename: `${id}.jpg` }));
  const said: string[] = [];
  const block = (): Block => ({ kind: 'docs', title: 'Site photos' });
  Object.assign(window, {
    _roomBlocks: [block()],
    _rbRender: () => said.push('drawn'),
    _rbShrinkImage: () => Promise.resolve('data:image/jpeg;base64,eA=='),
  });
  await _zvPzFillPhotos(photos);
  expect([on._roomBlocks[0]?.rows?.map(({ label }) => label), said]).toEqual([['a.jpg', 'b.jpg'], ['drawn']]);
  const filling = _zvPzFillPhotos(photos);
  Object.assign(window, { _roomBlocks: [block()] });
  await filling;
  expect([on._roomBlocks, said]).toEqual([[block()], ['drawn']]);
});
