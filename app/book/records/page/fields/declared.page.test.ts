import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { _emptyColumnRegistry } from '../../shared/column-registry.ts';
import { cells, find, openLists } from '../testing.ts';

const fieldDefs = {
  'company:jahresgebühr': { dataType: 'currency', input: 'currency' },
  'company:stimmung': { dataType: 'enum', input: 'select', options: ['gut', 'schlecht'] },
  'rental:invoice': { dataType: 'enum', input: 'select', options: ['Open', 'Paid'] },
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
  '/api/entity-types': { ok: true, types: { rental: { type: 'rental', label: 'Rentals', fields: ['name', 'invoice'] } } },
});

test('a list writes a field as it was said to be when it was added, and offers its words', async () => {
  await vi.waitFor(() => expect(cells(1)).toEqual(['12,500.5']));
  registry.resolve({ ok: true, ..._emptyColumnRegistry(), fieldDefs, columns: [] });
  await vi.waitFor(() => expect(cells(1)).toEqual(['$12,500.50']));
  await userEvent.click(find('[data-id=c1] [data-field=stimmung]'));
  expect([...find<HTMLSelectElement>('select.cell-edit').options].map(({ value }) => value)).toEqual(['', 'gut', 'schlecht']);
});

test('the form of a new record of a user’s own type offers them, too', async () => {
  await on._etNewRecord('rental');
  expect([...find<HTMLSelectElement>('select#cef_invoice').options].map(({ value }) => value)).toEqual(['', 'Open', 'Paid']);
});
