import { expect, test } from 'vitest';
import type { BlockRow } from '#zones/hub/shared/blocks.ts';
import { znRowsText, znStarter, znTextRows } from './blocks.ts';

const back = (kind: string, rows: BlockRow[]): BlockRow[] => znTextRows(kind, znRowsText(kind, rows), rows);

test.each<[string, BlockRow[]]>([
  ['tasks', [{ id: 'a', label: 'Sign', due: '2027-01-04', done: true }]],
  // One that a reader ticked stays theirs.
  ['tasks', [{ id: 'b', label: 'Pay', due: '', done: true, saidDone: true, doneAt: '2027-01-04T10:00:00Z' }]],
  [
    'pricing',
    [
      { item: 'Seats', price: '', note: '' },
      { item: 'Setup', price: '$5', note: 'once | for all' },
    ],
  ],
  [
    'qa',
    [
      { q: 'When?', a: '' },
      { q: 'Who?', a: 'We | you' },
    ],
  ],
  ['cases', [{ label: 'Marsvik', headline: '', url: 'https://m.example', image: 'data:x', blurb: 'B', cta: 'C' }]],
  ['links', [{ label: 'Plan', url: '' }]],
  ['links', [{ label: 'Pricing | Marsvik', url: 'https://m.example' }]],
  // One that is a file has no address.
  ['docs', [{ label: 'Offer | Marsvik', url: '', pages: ['data:x'] }]],
  ['updates', [{ label: '2027-01-04 · It began' }]],
  ['updates', [{ label: '2027-01-04 · It began.\n\nAnn | Ben' }, { label: '2027-01-03 · Soon' }]],
  [
    'qa',
    [
      { q: 'Who?', a: 'We:\n\n- Ann\n- Ben' },
      { q: 'When?', a: 'Soon' },
    ],
  ],
])('rows of %s come back from their lines as they were', (kind, rows) => expect(back(kind, rows)).toEqual(rows));

test('a line put in above the others takes nothing of theirs, and a changed one stays its own', () => {
  const rows = [
    { id: 'a', label: 'Sign', due: '', done: true },
    { id: 'b', label: 'Pay', due: '', done: false },
  ];
  const after = znTextRows('tasks', 'Call\nSign\nPay twice | soon\n', rows);
  expect(after).toMatchObject([
    { label: 'Call', done: false },
    { id: 'a', done: true },
    { id: 'b', label: 'Pay twice', due: '' },
  ]);
  expect(after[0]?.id).not.toMatch(/^[ab]$/);
});

test('a line that is cut and pasted elsewhere keeps its row, and a copy of it gets one of its own', () => {
  const rows = [
    { id: 'a', label: 'Sign', due: '', done: true },
    { id: 'b', label: 'Pay | by card', due: '', done: false },
  ];
  const cut = znTextRows('tasks', 'Pay | by card', rows);
  const pasted = znTextRows('tasks', 'Pay | by card\nSign', cut);
  expect(pasted).toEqual([rows[1], rows[0]]);
  expect(znTextRows('tasks', 'Pay | by card\nSign\nSign', pasted)[2]).toMatchObject({ label: 'Sign', done: false });
});

test('the day of a step is read as people write days', () => {
  const dueOf = (day: string): string | undefined => znTextRows('tasks', `Sign | ${day}`)[0]?.due;
  const nearest = dueOf('31.01.') ?? '';
  expect(['2027-01-31', '31.01.2027', '31 Jan 2027', 'soon'].map(dueOf)).toEqual(['2027-01-31', '2027-01-31', '2027-01-31', '']);
  expect(nearest).toMatch(/^20\d\d-01-31$/);
});

test('an address alone is a link, and a bar in the title of a page doesn’t break one', () => {
  const text = 'https://m.example/plan\nPricing | Marsvik | https://m.example';
  const rows = znTextRows('links', text);
  expect(rows).toEqual([
    { label: '', url: 'https://m.example/plan' },
    { label: 'Pricing | Marsvik', url: 'https://m.example' },
  ]);
  expect(znRowsText('links', rows)).toBe(text);
});

test('a new zone begins with the open tasks of its account', () => {
  const openTasks = [
    { label: ' Send the quote ', due: '2027-01-04T10:00' },
    { label: ' ', due: '' },
  ];
  expect(znStarter({ openTasks }).map(({ kind }) => kind)).toEqual(['overview', 'tasks', 'contacts', 'docs', 'schedule']);
  expect(znStarter({ openTasks })[1]?.rows).toEqual([{ id: 't1', label: 'Send the quote', due: '2027-01-04', done: false }]);
});
