import { expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { holdsTyped } from '#core/page/leaving.ts';
import { SECTION_REGISTRY, type CardContext } from '#core/page/sections.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const photos = ['a', 'b', 'c'].map((key) => ({ key, thumb: '', caption: '', credit: '', license: '', have: key === 'a' }));
const { answers, asked } = serve({
  '/api/area/photos': { ok: true, photos },
  '/api/area/draft': { ok: false, error: 'no facts' },
  '/api/area/html': { ok: true, html: '' },
  '/api/entity/area': { ok: false, error: 'locked' },
});
await import('./second-half.ts');

const record = { id: 'A', overview: 'Old', outdoors: '' };
const context = { type: 'area', id: 'A', record } as unknown as CardContext;
const { loadEntity, renderEntity } = SECTION_REGISTRY['area_page']!;
const place = document.createElement('div');
document.body.append(place);
const loaded = { ...context, ...(await loadEntity?.(context)) };
const come = (): void => void (place.innerHTML = String(renderEntity?.(loaded)));
come();

const text = (id: string): string => document.getElementById(`${id}_A`)?.textContent ?? '';
const pressed = document.createElement('button');

test('a draft fills the boxes and can be undone; what fails leaves them as they are', async () => {
  const toast = vi.spyOn(on, 'showToast').mockImplementation(() => '');
  await on._arvDraft('area', 'A', pressed);
  expect([on._arvRead('A').overview, toast.mock.lastCall?.[0]]).toMatchObject(['Old', { title: 'Could not draft' }]);

  answers['/api/area/draft'] = { ok: true, draft: { overview: 'New', outdoors: 'Parks' }, facts: 1 };
  await on._arvDraft('area', 'A', pressed);
  expect([on._arvRead('A').overview, text('arvMsg')]).toMatchObject([
    'New',
    expect.stringMatching(/^Drafted 2 sections from 1 fact on file/),
  ]);
  expect(document.querySelector('#arv_A.editing')).not.toBeNull();
  // A section that the draft left alone may have been written since.
  const other = Object.assign(document.querySelector<HTMLTextAreaElement>('[data-arv=schoolsAndFamilies]')!, { value: 'Two' });
  on._arvUndo('A');
  expect(on._arvRead('A')).toMatchObject({ overview: 'Old', outdoors: '', schoolsAndFamilies: 'Two' });
  other.value = '';
  expect(document.querySelector('#arv_A.editing')).not.toBeNull();

  await on._arvDraft('area', 'A', pressed);
  await on._arvSave('area', 'A', pressed);
  expect([toast.mock.lastCall?.[0], on._arvRead('A').overview]).toMatchObject([{ title: 'Could not save', msg: 'locked' }, 'New']);
  answers['/api/entity/area'] = { ok: true, record: {} };
  await on._arvSave('area', 'A', pressed);
  expect(text('arvMsg')).toBe('Saved.');
  on._arvUndo('A');
  expect(on._arvRead('A').overview).toBe('New');
  expect(document.querySelector('#arv_A.editing')).toBeNull();
});

test('what is typed or drafted waits unsaved while the user is elsewhere', async () => {
  vi.spyOn(on, 'showToast').mockImplementation(() => '');
  come();
  Object.assign(document.querySelector('[data-arv=goodToKnow]')!, { value: 'Fog in June' });
  on._arvTyped('A');
  place.innerHTML = '';
  come();
  expect([on._arvRead('A').goodToKnow, text('arvMsg'), holdsTyped()]).toEqual(['Fog in June', 'Your change is not saved yet. ', true]);

  const drafted = on._arvDraft('area', 'A', pressed);
  place.innerHTML = '';
  await drafted;
  come();
  expect(on._arvRead('A')).toMatchObject({ overview: 'New', outdoors: 'Parks', goodToKnow: 'Fog in June' });
  on._arvUndo('A');
  expect(on._arvRead('A')).toMatchObject({ overview: 'Old', outdoors: '', goodToKnow: 'Fog in June' });
  await on._arvSave('area', 'A', pressed);
  expect([asked.at(-1)?.body, holdsTyped()]).toMatchObject([{ record: { id: 'A', goodToKnow: 'Fog in June' } }, false]);
});

test('pictures that are on file can’t be picked, and the preview goes when it is pressed again', async () => {
  for (const at of [0, 1, 2, 9]) on._arvPhToggle('A', at);
  expect(text('arvPhAdd')).toBe('Add 2 photos');
  for (const at of [1, 2]) on._arvPhToggle('A', at);
  expect(document.querySelector<HTMLButtonElement>('#arvPhAdd_A')).toMatchObject({ disabled: true, textContent: 'Add the picked ones' });
  await on._arvPhotosAdd('A', pressed);
  expect(asked.filter(({ path, body }) => path === '/api/area/photos' && body)).toEqual([]);
  // Added while a section is typed, for which the card isn't drawn anew.
  expose({ _entityDetailRefresh: () => Promise.resolve() });
  on._arvTyped('A');
  on._arvPhToggle('A', 1);
  answers['POST /api/area/photos'] = { ok: true, added: [{ id: 'D', filename: 'b.jpg', credit: '', license: '' }] };
  answers['GET /api/area/photos'] = { ok: true, photos: photos.map((one) => ({ ...one, have: one.key !== 'c' })) };
  await on._arvPhotosAdd('A', document.querySelector<HTMLButtonElement>('#arvPhAdd_A')!);
  expect(text('arvPhAdd')).toBe('Add the picked ones');
  expect([...document.querySelectorAll<HTMLButtonElement>('[data-arvph]')].map(({ disabled }) => disabled)).toEqual([true, true, false]);

  await on._arvPreview('A');
  expect(text('arvPrev')).toMatch(/Nothing saved yet\.$/);
  come();
  SECTION_REGISTRY['area_page']?.afterRender?.(loaded, place);
  await vi.waitFor(() => expect(text('arvPrev')).toMatch(/Nothing saved yet\.$/));
  await on._arvPreview('A');
  expect(document.getElementById('arvPrev_A')?.hidden).toBe(true);
});
