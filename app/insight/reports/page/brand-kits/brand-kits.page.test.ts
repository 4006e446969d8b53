import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const { asked } = serve({
  'GET /api/brand-kits': { ok: true, kits: [{ id: 'k1', name: 'Quill', isDefault: true }] },
  'POST /api/brand-kits': { ok: true, kit: {} },
});
await import('../second-half.ts');

test('whoever looked into a kit goes back to a new one, and does not save it over the other', async () => {
  openFrame();
  const place = document.body.appendChild(document.createElement('div'));
  await on.openBrandKits(place);
  const cancel = place.querySelector<HTMLButtonElement>('#bkCancel')!;
  const name = place.querySelector<HTMLInputElement>('#bkName')!;
  expect(cancel.checkVisibility()).toBe(false);
  await on.editBrandKit('k1');
  expect([name.value, cancel.checkVisibility()]).toEqual(['Quill', true]);
  cancel.click();
  expect([name.value, cancel.checkVisibility()]).toEqual(['', false]);
  name.value = 'Spring';
  await on.saveBrandKit();
  const { kit } = asked.findLast(({ body }) => body)!.body as { kit: object };
  expect(kit).toMatchObject({ name: 'Spring' });
  expect(kit).not.toHaveProperty('id');
});
