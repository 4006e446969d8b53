import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { _emptyColumnRegistry } from '../../shared/column-registry.ts';
import { cells, find, openLists } from '../testing.ts';

const fields = ['companyName', 'jahresgebühr', 'stimmung'];
await openLists({
  '/api/entity-columns': {
    ok: true,
    columns: fields.map((key, order) => ({ key, label: key, visible: true, width: 140, order })),
    availableFields: fields,
    readonlyFields: [],
  },
  '/api/grid/rows': { ok: true, fields, rows: [['c1', 'Marsvik Seafood', 12500.5, 'gut']] },
  '/api/custom-columns': {
    ok: true,
    ..._emptyColumnRegistry(),
    fieldDefs: {
      'company:jahresgebühr': { dataType: 'currency', input: 'currency' },
      'company:stimmung': { dataType: 'enum', input: 'select', options: ['gut', 'schlecht'] },
    },
    columns: [],
  },
});

test('a list writes a field as it was said to be when it was added, and offers its words', async () => {
  await vi.waitFor(() => expect(on._fmKindOf('company', 'jahresgebühr')).toBe('currency'));
  await on.goPanel('contacts');
  await on.goPanel('companies');
  await vi.waitFor(() => expect(cells(1)).toEqual(['$12,500.50']));
  await userEvent.click(find('[data-id=c1] [data-field=stimmung]'));
  expect([...find<HTMLSelectElement>('select.cell-edit').options].map(({ value }) => value)).toEqual(['', 'gut', 'schlecht']);
});
