import { beforeAll, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import type { Served } from '#core/page/testing.ts';
import type { SavedView, ViewToSave } from '../../shared/saved-view.ts';
import { find, openLists } from '../testing.ts';

let served: Served;
const views: SavedView[] = [];
const toast = (): string => [...document.querySelectorAll('.toast')].at(-1)?.textContent.replace(/\s+/g, ' ').trim() ?? '';

beforeAll(async () => {
  served = await openLists({
    '/api/saved-views': () => ({ ok: true, views: [...views] }),
    'POST /api/saved-views': ({ action, id, view }: { action: string; id: string; view: ViewToSave }) => {
      const at = views.findIndex((one) => one.id === (id ?? view?.id));
      const saved = { ...view, id: view?.id ?? `v${views.length}` } as SavedView;
      views.splice(at < 0 ? views.length : at, at < 0 ? 0 : 1, ...(action === 'save' ? [saved] : []));
      return { ok: true, view: saved };
    },
  });
});

async function save(name: string): Promise<void> {
  await on._svOpenMenu('company');
  find<HTMLInputElement>('#_svNameInput').value = name;
  await on._svSaveCurrent('company');
}

test('a view keeps the filters that narrow something, and the sort; its name in other capitals replaces it', async () => {
  await save(' ');
  expect(toast()).toContain('Name required');
  on._companyColFilters = { companyCity: { op: 'contains', val: '' } };
  await save('Large');
  expect(toast()).toContain('No active filters');
  on._companyColFilters = { companyCity: { op: 'contains', val: '' }, companyRevenue: { op: 'gte', val: '20000000' } };
  on._entitySort['company'] = { field: 'companyRevenue', dir: 'desc' };
  await save('Large');
  expect(toast()).toContain('Large · 1 rule');
  await save('LARGE');
  expect([toast(), views]).toMatchObject([
    expect.stringContaining('View updated'),
    [{ id: 'v0', colFilters: { companyRevenue: { val: '20000000' } }, sort: { dir: 'desc' } }],
  ]);
});

test('the menu says what each view asks for, as the list calls it', async () => {
  const colFilters = {
    companyRevenue: { op: 'lte', val: '10M' },
    companyCity: { op: 'ne', val: 'Salem' },
    seenAt: { op: 'empty', val: '' },
  };
  const industry = { companyIndustry: { vals: ['Dairy', 'Flowers'], blanks: true } };
  const asked = { id: 'asked', name: 'Small', entityType: 'company', colFilters: { ...colFilters, ...industry }, sort: null };
  views.push(asked);
  await on._svLoad(true);
  await on._svOpenMenu('company');
  const said = [...document.querySelectorAll<HTMLElement>('.saved-view')].at(-1)?.title;
  views.pop();
  // These columns have labels of the user's own.
  expect(said).toBe('companyRevenue ≤ 10M · companyCity is not Salem · seenAt is empty · Industry: Dairy, Flowers, empty');
});

test('a view puts its filters and its sort on the list, which then may change without changing the view', async () => {
  await on._clearNavFilters('company');
  on._entitySort['company'] = { field: 'companyName', dir: 'asc' };
  await on._svApply(views[0]!);
  const names = [...document.querySelectorAll('.body-row .strong')].map((name) => name.textContent);
  expect(names).toEqual(['Halden Pharma', 'Marsvik Seafood']);
  await on._entityRenderOpts['company']?.onColFilterChange?.('companyRevenue', null);
  expect(views[0]?.colFilters).toHaveProperty('companyRevenue');
  await on._svApply({ ...views[0]!, sort: null });
  expect(on._entitySort['company']).toBeUndefined();
});

test('a view of contacts goes to their list, which has its filters until it is opened anew, but not by Back', async () => {
  await on._svOpenAndApply({ id: 'x', name: 'Replied', entityType: 'contact', colFilters: { status: 'replied' }, sort: null });
  await expect.poll(() => on._allContactsColFilters).toEqual({ status: 'replied' });
  expect(on._pendingNavFilters).toBeNull();
  on._navSuppress = true;
  const back = on.goPanel('allcontacts');
  on._navSuppress = false;
  await back;
  expect(on._allContactsColFilters).toEqual({ status: 'replied' });
  await on.goPanel('allcontacts');
  expect(on._allContactsColFilters).toEqual({});
});

test('the people of a view are enrolled, and nobody whom the list showed or had ticked before', async () => {
  const fields = ['firstName', 'status'];
  const people = {
    ok: true,
    fields,
    rows: [
      ['p1', 'Ada', 'replied'],
      ['p2', 'Ben', 'paused'],
      ['p3', 'Cem', 'paused'],
    ],
  };
  const before = served.answers['/api/grid/rows'];
  served.answers['/api/grid/rows'] = people;
  await on.loadAllContacts();
  on._etRowCheck('contact', 'p3', true);
  const view = { name: 'Replied', entityType: 'contact', colFilters: { status: 'replied' }, sort: null };
  await on._svLoad(true);
  on._svCache.push({ ...view, id: 'people' });
  served.answers['/api/grid/rows'] = async () => (await new Promise((done) => setTimeout(done, 700)), people);
  const enrolled = vi.fn<() => Promise<void>>(async () => {});
  expose({ openBulkEnrollModal: enrolled });
  await on._svEnroll('people');
  expect([enrolled.mock.calls.length, [...(on._entitySelection['contact'] ?? [])]]).toEqual([1, ['p1']]);
  served.answers['/api/grid/rows'] = before;
});

test('a view is deleted after a question', async () => {
  const deleted = on._svDelete('v0');
  expect(find('#confirmModal').textContent).toContain('“LARGE” will be removed. Records are not affected.');
  find('#confirmOkBtn').click();
  await deleted;
  expect([views, toast()]).toEqual([[], expect.stringContaining('View deleted')]);
  expect(served.asked.at(-1)?.path).toBe('/api/saved-views');
});
