import { beforeAll, beforeEach, expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import { placeForm } from './form.ts';

let served: Served;
const opened: string[] = [];
beforeAll(async () => {
  openFrame();
  served = serve({});
  await import('../second-half.ts');
  Object.assign(window, { _cardEditShrink: () => {}, _openEntityPage: async (_: string, id: string) => void opened.push(id) });
});
beforeEach(() => {
  openFrame();
  served.asked.length = 0;
});

test('a changed field of a place is stored under both of its names, and the others stay as they are', async () => {
  document.body.insertAdjacentHTML('beforeend', placeForm({ name: 'School', companyPhone: '1' }).text);
  document.querySelector<HTMLInputElement>('#placePhone')!.value = ' ';
  served.answers['/api/entity/field-value'] = { ok: true };
  await on._zvPlaceEditSave('p1');
  expect(served.asked.map(({ body }) => body)).toMatchObject([
    { key: 'companyPhone', value: '' },
    { key: 'phone', value: '' },
  ]);
  expect(opened).toEqual(['p1']);
  served.asked.length = 0;
  served.answers['/api/entity/field-value'] = { ok: false, error: 'full' };
  await on._zvPlaceEditSave('p1');
  expect([served.asked.length, document.getElementById('toasts')?.textContent?.includes('Save failed')]).toEqual([1, true]);
  // The form stays open with what was typed.
  expect([opened, document.querySelector<HTMLInputElement>('#placePhone')?.value]).toEqual([['p1'], ' ']);
});

test('the side that a company lives on is told and changed', async () => {
  const shown = (space: unknown): string | undefined => /coSideLbl_p1">([^<]*)/.exec(String(on._zvSideChip('p1', space)))?.[1];
  expect(['Life', 'both', 'WORK', 'constructor', undefined].map(shown)).toEqual([
    'zovira',
    'Both',
    'Work',
    'Automatic (zovira)',
    'Automatic (zovira)',
  ]);
  document.body.insertAdjacentHTML('beforeend', on._zvSideChip('p1', '').text);
  served.answers['/api/company/space'] = { ok: true };
  document.getElementById('coSideLbl_p1')?.closest('button')?.click();
  document.querySelector<HTMLButtonElement>('.menu [data-at="2"]')?.click();
  await expect.poll(() => document.getElementById('coSideLbl_p1')?.textContent).toBe('Both');
  expect(served.asked.at(-1)?.body).toEqual({ companyId: 'p1', space: 'both' });
});
