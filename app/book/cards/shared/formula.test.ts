import { expect, test } from 'vitest';
import { _ccFormulaEval, _ccKeyFor, _ccTableParse, dropColumn, leadingNumber, relabel, typedFormula, type Table } from './formula.ts';

const row = {
  qty: '3',
  price: '$12.50',
  word: 'abc',
  kilos: '12kg',
  owed: '-$5',
  long: '1,500',
  big: '1e3',
  euro: '1.250,50 €',
  half: '2,5',
  room: '5m',
};

test.each([
  ['qty * price', 37.5],
  ['2 + 3 * 4', 14],
  ['(2 + 3) * 4', 20],
  ['(2 + 3', 5],
  ['2 * -3', -6],
  ['--2', 2],
  ['-(1 + 2)', -3],
  ['7 - 2 - 1', 4],
  ['8 / 2 / 2', 2],
  ['10 / (5 - 5)', 0],
  ['2 ^ 3', 2],
  ['1e3', 1],
  ['3 + +5', 3],
  ['qty price', 3],
  ['1.2.3', 1.2],
  ['', 0],
  ['word + none + constructor', 0],
  ['kilos + owed', 7],
  ['long + big', 2500],
  ['euro * half + room', 3131.25],
  ['('.repeat(100_000), 0],
])('%s', (formula, value) => expect(_ccFormulaEval(formula, row)).toBe(value));

test('a label gives a key that formulas can name', () => {
  const columns = [{ key: 'qty' }];
  expect(['Unit price ($)', '2024 revenue', '', 'Qty'].map((label) => _ccKeyFor(label, columns))).toEqual([
    'unit_price_',
    'c_2024_revenue',
    'col',
    'qty_2',
  ]);
});

test('a column that is renamed is found by its cells and by every formula', () => {
  const table: Table = {
    cols: [{ key: 'qty' }, { key: 'qty_2' }, { key: 'total', formula: 'qty * price + qty_2' }],
    rows: [{ qty: '3' }, {}],
  };
  relabel(table, 0, 'Count');
  expect([table.cols[2]?.formula, table.rows]).toEqual(['count * price + qty_2', [{ count: '3' }, {}]]);
  expect(_ccTableParse(JSON.stringify({ table }))).toEqual(table);
  expect([_ccTableParse('{"table":1}'), _ccTableParse('plain'), _ccTableParse('{')]).toEqual([null, null, null]);
});

test.each([
  ['= Qty * Unit price ($)', 'qty * unit_price_'],
  ['QTY*(price - 2.5)', 'qty*(price - 2.5)'],
  ['menge * 2', 'menge * 2'],
  ['price * 1,19 * 10% + $1,200', 'price * 1.19 * 0.1 + 1200'],
])('%j is kept as %j', (typed, kept) => {
  const columns = [
    { key: 'price', label: 'Price' },
    { key: 'unit_price_', label: 'Unit price ($)' },
    { key: 'qty', label: 'Qty' },
  ];
  expect(typedFormula(typed, columns)).toBe(kept);
});

test.each([
  ['12,50 EUR', 12.5],
  ['USD 1,200', 1200],
  ['$1.2k', 1200],
  ['7k', 7000],
  ['(1,200.50)', -1200.5],
  ['5 m', 5],
  ['12kg', 12],
])('the cell %j is worth %d', (cell, worth) => expect(leadingNumber(cell)).toBe(worth));

test('a column that is made where one was taken away is empty', () => {
  const table: Table = { cols: [{ key: 'item' }, { key: 'column' }], rows: [{ item: 'Logger', column: '3' }] };
  dropColumn(table, 1);
  expect(table).toEqual({ cols: [{ key: 'item' }], rows: [{ item: 'Logger' }] });
  dropColumn(table, 0);
  expect(table.cols).toHaveLength(1);
});
