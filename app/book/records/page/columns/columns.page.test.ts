import { beforeAll, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import type { Served } from '#core/page/testing.ts';
import { _emptyColumnRegistry } from '../../shared/column-registry.ts';
import type { Column } from '../../shared/columns.ts';
import { companyColumns, find, openLists } from '../testing.ts';

let served: Served;
let columns = companyColumns as Column[];

beforeAll(async () => {
  served = await openLists({
    '/api/entity-columns': () => ({ ok: true, columns, availableFields: [], readonlyFields: [] }),
    'POST /api/entity-columns': (sent: { columns: Column[] }) => ({
      ok: true,
      columns: (columns = sent.columns.toSorted((a, b) => a.order - b.order)),
    }),
  });
});

const headings = (): (string | undefined)[] =>
  [...document.querySelectorAll<HTMLElement>('th[data-column]')].map(({ dataset }) => dataset['column']);
const writes = (): number => served.asked.filter(({ path, body }) => path === '/api/entity-columns' && body).length;
const drag = (kind: string): DragEvent => new DragEvent(kind, { bubbles: true, cancelable: true });

test('a heading dragged onto another takes its place', async () => {
  find('th[data-column=companyName]').dispatchEvent(drag('dragstart'));
  find('th[data-column=companyRevenue]').dispatchEvent(drag('drop'));
  await expect.poll(headings).toEqual(['companyCity', 'companyRevenue', 'companyName', 'seenAt']);
  find('th[data-column=companyName]').dispatchEvent(drag('dragstart'));
  find('th[data-column=companyCity]').dispatchEvent(drag('drop'));
  await expect.poll(headings).toEqual(['companyName', 'companyCity', 'companyRevenue', 'seenAt']);
  expect(columns.map(({ order }) => order)).toEqual([0, 1, 2, 3, 4]);
});

test('a column is renamed and hidden from its menu; the same name sends nothing', async () => {
  const before = writes();
  const renamed = on._etRenameCol('company', 'companyCity');
  await expect.poll(() => document.querySelector('dialog h2')?.textContent).toBe('New label for "companyCity"');
  find('dialog .btn.primary').click();
  await renamed;
  expect(writes()).toBe(before);
  const again = on._etRenameCol('company', 'companyCity');
  await expect.poll(() => document.querySelector('dialog input')).toBeTruthy();
  find<HTMLInputElement>('dialog input').value = ' Town ';
  // Meanwhile another window makes a column wider.
  columns = columns.map((column) => (column.key === 'companyName' ? { ...column, width: 321 } : column));
  find('dialog .btn.primary').click();
  await again;
  expect(find('th[data-column=companyCity] .name').textContent).toBe('Town');
  expect(columns.find(({ key }) => key === 'companyName')?.width).toBe(321);
  await on._etHideCol('company', 'seenAt');
  expect(headings()).toEqual(['companyName', 'companyCity', 'companyRevenue']);
});

test('the column manager saves its order and ticks at once, or says why not', async () => {
  await on.openManageColumns('company');
  on._mcShow(4, true);
  on._mcDragStart(drag('dragstart'), 4);
  on._mcDrop({ preventDefault() {}, currentTarget: document.body } as unknown as Event, 0);
  const save = served.answers['POST /api/entity-columns'];
  served.answers['POST /api/entity-columns'] = { ok: false, error: 'columns must be an array' };
  await on.applyManageColumns();
  expect(find('#manageColumnsError').textContent).toBe('✗ columns must be an array');
  served.answers['POST /api/entity-columns'] = save;
  await on.applyManageColumns();
  expect(headings()).toEqual(['companyZip', 'companyName', 'companyCity', 'companyRevenue']);
  await expect.poll(() => document.querySelector('#manageColumnsModal')).toBeNull();
});

test('a grid goes back to its first columns as soon as they are reset', async () => {
  const arranged = columns;
  await on.openManageColumns('company');
  served.answers['POST /api/entity-columns/reset'] = () => ({ ok: true, columns: (columns = companyColumns as Column[]) });
  const reset = on._resetColumnsToDefault();
  find('#confirmOkBtn').click();
  await reset;
  expect(headings()).toEqual(['companyName', 'companyCity', 'companyRevenue', 'seenAt']);
  on.closeManageColumns();
  await expect.poll(() => document.querySelector('#manageColumnsModal')).toBeNull();
  columns = arranged;
  await on._getColumnConfig('company', true);
});

test('columns that can’t be read are not replaced by none', async () => {
  const [before, read] = [writes(), served.answers['/api/entity-columns']];
  served.answers['/api/entity-columns'] = { ok: false, error: 'zovira is starting' };
  await on.openManageColumns('company');
  await on._etHideCol('company', 'companyCity');
  expect([document.querySelector('#manageColumnsModal'), writes()]).toEqual([null, before]);
  served.answers['/api/entity-columns'] = read;
});

test('a type without fields has columns as soon as its first record has given it some', async () => {
  const read = served.answers['/api/entity-columns'];
  served.answers['/api/entity-columns'] = { ok: true, columns: [], availableFields: [] };
  expect(await on._getColumnConfig('partner')).toMatchObject({ columns: [] });
  served.answers['/api/entity-columns'] = read;
  expect(await on._getColumnConfig('partner')).toMatchObject({ columns });
});

test('a column keeps the width it is dragged to, no less than 56 pixels', () => {
  const edge = find('th[data-column=companyCity] .edge');
  edge.setPointerCapture = vi.fn();
  edge.hasPointerCapture = () => false;
  const point = (kind: string, clientX: number): void =>
    void edge.dispatchEvent(new PointerEvent(kind, { clientX, pointerId: 1, bubbles: true }));
  for (const [to, width] of [
    [60, 200],
    [-900, 56],
  ] as const) {
    point('pointerdown', 0);
    point('pointermove', to);
    point('pointerup', to);
    expect(JSON.parse(localStorage.getItem('zv_et_colw_company') ?? '')).toEqual({ companyCity: width });
  }
  // Escape gives the drag up, and nothing else that it would end.
  const heard = vi.fn();
  document.addEventListener('keydown', heard);
  point('pointerdown', 0);
  point('pointermove', 90);
  for (const _press of 'ab') document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  point('pointermove', 120);
  point('pointerup', 120);
  expect(heard).toHaveBeenCalledOnce();
  expect(JSON.parse(localStorage.getItem('zv_et_colw_company') ?? '')).toEqual({ companyCity: 56 });
});

test('a field is added to a type once, however it is written, and kept hidden in both places', async () => {
  const posted = (path: string): unknown => served.asked.findLast((asked) => asked.path === path && asked.body)?.body;
  served.answers['/api/config'] = { hiddenCardFields: { company: ['url'] } };
  served.answers['POST /api/config'] = { ok: true };
  served.answers['/api/entity-type/add-field'] = { ok: true };
  const fields = ['name', 'lastName', 'crew', 'deal_size'];
  served.answers['/api/entity-types/deal/fields'] = { ok: true, typeDef: { type: 'deal', fields } };
  Object.assign(window, { _entityDetailRefresh: vi.fn(), _hiddenCardFields: undefined });
  on._ceDvManageFields({ type: 'deal', fields: ['name', 'lastName'], hidden: new Set(['name']), recordOnly: ['Budget'] });
  const add = async (name: string): Promise<void> => {
    find<HTMLInputElement>('#ceFieldsNew').value = name;
    await on._ceFieldsAdd();
  };
  await add('Last Name');
  expect([...document.querySelectorAll('.toast')].at(-1)?.textContent).toContain('It is listed as Last name.');
  await add('  Deal   Size! ');
  expect(posted('/api/entity-type/add-field')).toEqual({ type: 'deal', field: 'deal_size' });
  expect(posted('/api/entity-types/deal/fields')).toEqual({ hiddenFields: ['name'] });
  expect(posted('/api/config')).toEqual({ hiddenCardFields: { company: ['url'], deal: ['name'] } });
  expect([on._hiddenCardFields, on._edtDefByType['deal']]).toMatchObject([{ deal: ['name'] }, { fields }]);

  served.answers['GET /api/custom-columns'] = { ok: true, ..._emptyColumnRegistry(), productColumns: ['Weight'] };
  served.answers['POST /api/custom-columns'] = { ok: true };
  on._ceDvManageFields({ type: 'product', fields: ['name'], hidden: new Set(), recordOnly: [] });
  await add('Shelf life');
  expect(posted('/api/custom-columns')).toMatchObject({ replace: true, productColumns: ['Weight', 'shelf_life'] });
});
