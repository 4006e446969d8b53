import { expect, test } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

const toasts: { kind?: string; title: string; msg?: unknown }[] = [];
const photo = (id: string): object => ({ id, filename: `${id}.jpg`, mimeType: 'image/jpeg' });
const served = serve({ '/api/home/photos': { ok: true, own: ['a', 'b', 'c'].map(photo), borrowed: [], source: null } });
openFrame();
const record = { photoOrder: ['a', 'b', 'c'] };
expose({
  _bzFail: (title: string, msg: unknown) => void toasts.push({ title, msg: msg instanceof Error ? msg.message : msg }),
  _entityDetailState: { type: 'on_market', id: 'L', record },
});
const gallery = await import('./gallery.ts');
const viewer = await import('./viewer.ts');
expose({ ...viewer });
Object.assign(window, { showConfirm: () => true, _zvCardRefresh: () => true });
const counted = (): string | null | undefined => document.getElementById('phViewerCount')?.textContent;
const isHidden = (id: string): boolean => Boolean(document.getElementById(id)?.hidden);
const orders = (): unknown[] =>
  served.asked.flatMap(({ path, body }) => (path === '/api/entity/field-value' ? [(body as { value: unknown }).value] : []));

test('a photo that becomes the cover stays on screen; a change that fails says so and leaves the order', async () => {
  gallery._phGallery['on_market:L'] = ['a', 'b', 'c'];
  on._phViewOpen('on_market', 'L', 2);
  expect([counted(), isHidden('phViewerCover'), isHidden('phViewerMakeCover')]).toEqual(['3 of 3', true, false]);
  // A press in its margin leaves it open.
  const dialog = document.querySelector<HTMLDialogElement>('#phViewer')!;
  const { left, top } = dialog.getBoundingClientRect();
  dialog.dispatchEvent(new MouseEvent('click', { clientX: left + 2, clientY: top + 2 }));
  expect(dialog.open).toBe(true);
  served.answers['/api/entity/field-value'] = { ok: false, error: 'The record is locked.' };
  await on._phViewMakeCover();
  expect(toasts.at(-1)).toEqual({ title: 'The cover was not changed', msg: 'The record is locked.' });
  expect([counted(), record.photoOrder]).toEqual(['3 of 3', ['a', 'b', 'c']]);

  served.answers['/api/entity/field-value'] = { ok: true };
  await on._phViewMakeCover();
  expect([counted(), isHidden('phViewerCover'), isHidden('phViewerMakeCover')]).toEqual(['1 of 3', false, true]);
  expect([gallery._phGallery['on_market:L'], record.photoOrder]).toEqual([
    ['c', 'a', 'b'],
    ['c', 'a', 'b'],
  ]);
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowLeft' }));
  expect(counted()).toBe('3 of 3');
});

test('a photo that could not be deleted is still there, and no order is written over one that could not be read', async () => {
  served.answers['DELETE /api/documents/b'] = { ok: false, error: 'The file is in use.' };
  const before = orders().length;
  await on._phViewRemove();
  expect(toasts.at(-1)).toEqual({ title: 'The photo was not deleted', msg: 'The file is in use.' });
  expect(counted()).toBe('3 of 3');
  served.answers['/api/home/photos'] = { ok: false, error: 'Busy.' };
  expect(await gallery._phSetCover('on_market', 'L', 'b')).toBe(false);
  expect(orders()).toHaveLength(before);
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  expect(document.querySelector('#phViewer[open]')).toBeNull();
});

test('of the files that are dropped the pictures come last, and what is left out is named', async () => {
  const canvas = new OffscreenCanvas(4, 4);
  canvas.getContext('2d')!.fillRect(0, 0, 4, 4);
  const kitchen = new File([await canvas.convertToBlob({ type: 'image/jpeg' })], 'kitchen.jpg', { type: 'image/jpeg' });
  // Few systems know the kind of an iPhone's photos.
  const files = [new File(['x'], 'IMG_1.HEIC'), new File(['x'], 'plan.pdf', { type: 'application/pdf' }), kitchen];
  served.answers['/api/documents/stream'] = { ok: true, document: { id: 'k' } };
  // Another cover was chosen while they were on their way.
  served.answers['/api/home/photos'] = { ok: true, own: ['b', 'k', 'a'].map(photo), borrowed: [], source: null };
  await gallery.addPhotos('on_market', 'L', files);
  expect(orders().at(-1)).toEqual(['b', 'a', 'k']);
  expect(toasts.at(-1)).toEqual({
    title: '2 photos not added',
    msg: 'IMG_1.HEIC: it can’t be shown here. Save it as a JPEG, then add that.\nplan.pdf: it is no picture.',
  });
});

test('photos are copied once, however often that is pressed meanwhile', async () => {
  const before = toasts.length;
  const copy = (): Promise<void> => gallery._phCopyFrom('property', 'P', 'on_market', 'L');
  await Promise.all([copy(), copy()]);
  expect(toasts.slice(before)).toEqual([{ title: 'No photo was copied', msg: 'None of them can be read.' }]);
});
