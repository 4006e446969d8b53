import { beforeAll, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { Served } from '#core/page/testing.ts';
import { drawList, loadList } from '../lists/list.ts';
import { companies, find, openLists } from '../testing.ts';
import { patienceForQuickFilters } from './quick-filters.ts';

const chips = [
  { key: 'companyCity', label: 'Mine', n: 1, value: 'Astoria', mine: true, icon: 'building' },
  { key: 'companyName', label: 'Cold', n: 2, vals: ['Corvane Cold Logistics', 'Marsvik Seafood'], status: true },
];
const lit = (): string[] => [...document.querySelectorAll('.chips .on')].map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim());
const names = (): number => document.querySelectorAll('.body-row').length;

let served: Served;
beforeAll(async () => void (served = await openLists({ '/api/grid/quick-filters': { ok: true, chips, total: 4, defaultMine: true } })));

test("the user's own records show first, until they choose otherwise", async () => {
  await expect.poll(lit).toEqual(['Mine 1']);
  expect(on._companyColFilters).toEqual({ companyCity: { op: 'eq', val: 'Astoria' } });
  expect(on._qfRestore('company', { ok: true, chips, total: 4, defaultMine: true })).toBe(false);
  find('.chips .on').click();
  await expect.poll(names).toBe(4);
  expect([lit(), document.querySelectorAll('.chips .vr').length]).toEqual([[], 1]);
});

test('a chip is lit whenever its column is filtered as it would, however that came about', async () => {
  const change = (field: string, filter: Parameters<NonNullable<(typeof on._entityRenderOpts)[string]['onColFilterChange']>>[1]): unknown =>
    on._entityRenderOpts['company']?.onColFilterChange?.(field, filter);
  await change('companyName', { vals: ['Marsvik Seafood', 'Corvane Cold Logistics'], blanks: false });
  await change('companyCity', { op: 'contains', val: 'Astoria' });
  expect(lit()).toEqual(['Mine 1', 'Cold 2']);
  await change('companyName', { vals: ['Marsvik Seafood'], blanks: false });
  expect(lit()).toEqual(['Mine 1']);
  const again = vi.spyOn(on._entityRenderOpts['company']!, 'onColFilterChange');
  on._qfClick('company', 7);
  expect(again).not.toHaveBeenCalled();
});

test('new records are counted, and a chip that is on takes them in', async () => {
  await on._clearNavFilters('company');
  on._qfClick('company', 1);
  const cold = { ...chips[1], n: 3, vals: [...chips[1]!.vals!, 'Orme Ice'] };
  served.answers['/api/grid/quick-filters'] = { ok: true, chips: [cold], total: 5 };
  served.answers['/api/grid/rows'] = { ok: true, fields: ['companyName'], rows: [...companies, ['c5', 'Orme Ice']] };
  await loadList('company');
  await expect.poll(() => [lit(), names()]).toEqual([['Cold 3'], 3]);
});

test('a list that is opened for the first time comes with its quick filters, so that they push no rows down', async () => {
  localStorage.clear();
  const { promise, resolve } = Promise.withResolvers<unknown>();
  served.answers['/api/grid/quick-filters'] = () => promise;
  served.asked.length = 0;
  // However long the rest takes, the list waits for them by this clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  void on.goPanel('allcontacts');
  const rows = (): number => document.querySelectorAll('#allContactsList .body-row').length;
  await expect.poll(() => served.asked.filter(({ path }) => path.startsWith('/api/grid/')).length).toBe(2);
  await vi.advanceTimersByTimeAsync(400);
  vi.useRealTimers();
  expect(rows()).toBe(0);
  resolve({ ok: true, chips: [{ ...chips[1], key: 'status' }], total: 4 });
  await expect.poll(rows).toBe(5);
  expect(document.querySelector<HTMLElement>('#allContactsList .chips')?.hidden).toBe(false);
});

test('where counting the quick filters takes long, the rows come before them', async () => {
  served.answers['/api/grid/quick-filters'] = () => new Promise(() => {});
  void on.goPanel('opportunities');
  await expect.poll(() => document.querySelectorAll('#oppListBody .body-row').length).toBeGreaterThan(0);
  // Nor does what the user filters by meanwhile wait for them.
  expect(patienceForQuickFilters('opportunity')).toBeGreaterThan(0);
  on._oppColFilters = { name: { op: 'contains', val: 'dock' } };
  await drawList('opportunity');
  expect(patienceForQuickFilters('opportunity')).toBe(0);
});

test('what a list offers in life mode is not kept for work', async () => {
  const offered = async (mode: 'life' | 'work', found: object[]): Promise<number> => {
    Object.assign(on, { _zvUiMode: () => mode });
    served.answers['/api/grid/quick-filters'] = { ok: true, chips: found, total: 4 };
    return (await on._qfLoad('company')).chips.length;
  };
  expect([await offered('life', []), await offered('work', chips)]).toEqual([0, 2]);
});
