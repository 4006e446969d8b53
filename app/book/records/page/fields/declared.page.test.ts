import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { _emptyColumnRegistry } from '../../shared/column-registry.ts';
import { cells, find, openLists } from '../testing.ts';

const fieldDefs = {
  'company:jahresgebühr': { dataType: 'currency', input: 'currency' },
  'company:stimmung': { dataType: 'enum', input: 'select', options: ['gut', 'schlecht'] },
};
/** It may come after the first list was drawn. */
const registry = Promise.withResolvers<object>();
const fields = ['companyName', 'jahresgebühr', 'stimmung'];
await openLists({
  '/api/entity-columns': {
    ok: true,
    columns: fields.map((key, order) => ({ key, label: key, visible: true, width: 140, order })),
    availableFields: fields,
    readonlyFields: [],
  },
  '/api/grid/rows': { ok: true, fields, rows: [['c1', 'Marsvik Seafood', 12500.5, 'gut']] },
  '/api/custom-columns': () => registry.promise,
});

test('a list writes a field as it was said to be when it was added, and offers its words', async () => {
  await vi.waitFor(() => expect(cells(1)).toEqual(['12,500.5']));
  registry.resolve({ ok: true, ..._emptyColumnRegistry(), fieldDefs, columns: [] });
  await vi.waitFor(() => expect(cells(1)).toEqual(['$12,500.50']));
  await userEvent.click(find('[data-id=c1] [data-field=stimmung]'));
  expect([...find<HTMLSelectElement>('select.cell-edit').options].map(({ value }) => value)).toEqual(['', 'gut', 'schlecht']);
});
