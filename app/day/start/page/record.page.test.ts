import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';

openFrame();
const { answers, asked } = serve({ '/api/config': {}, '/api/entity-types': { ok: true, types: {} } });
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
const { groupOf } = await import('./record/simple.ts');
const { when, _zvsGlanceSeed } = await import('./record/glance.ts');
const { recents } = await import('./home/pieces.ts');
const { fieldNamed, openUpdate } = await import('./stage/update.ts');

const stage = (): string => document.querySelector('#zvStartStage')?.textContent ?? '';
const fields = [
  { key: 'listPrice', label: 'List price', kind: 'currency', value: '900000', display: '$900,000' },
  { key: 'stage', label: 'Stage', kind: 'pill', value: 'Open', display: 'Open', options: ['Open', 'Sold'] },
  { key: 'zip', label: 'Zip', kind: 'text', value: '', display: '' },
];

beforeEach(async () => {
  await on.goPanel('summary');
  on._zvsStartOn();
  on._zvsHome();
});

test.each([
  [
    { field: 'price', value: '1M' },
    { key: 'listPrice', to: '1M' },
  ],
  [{ field: 'zip' }, { key: 'zip', to: '' }],
  [{ field: 'zi', value: '1' }, undefined],
  [{ value: 'sold' }, { key: 'stage', to: 'Sold' }],
  [{ value: '1.2M' }, { key: 'listPrice', to: '1.2M' }],
  [{ field: 'colour', value: 'sold' }, undefined],
])('%j names a field', (hint, chosen) => expect(fieldNamed({ fields, hints: { price: 'listPrice' } }, hint)).toEqual(chosen));

test('an update writes what was planned from the values as they stand, and stops at the first field that is refused', async () => {
  answers['/api/start/fields'] = {
    ok: true,
    type: 'home',
    id: 'H1',
    name: '12 Main',
    label: 'Home',
    fields,
    hints: { price: 'listPrice' },
  };
  const changes = { listPrice: { label: 'List price', from: 900_000, to: 1_000_000 }, zip: { label: 'Zip', from: '', to: '12345' } };
  answers['/api/start/plan-update'] = {
    ok: true,
    type: 'home',
    id: 'H1',
    changes,
    notify: { emails: ['a@b.example'], subject: 'S', body: 'B' },
  };
  answers['/api/entity/field-value'] = { ok: false, error: 'It is locked.' };
  answers['/api/start/after-update'] = { ok: true, history: true };
  const compose = vi.spyOn(on, '_mailCompose').mockResolvedValue();
  await openUpdate('home', 'H1', { field: 'price', value: '1M' });
  asked.length = 0;
  await on._zvsUpdGo();
  expect(stage()).toContain('List price: It is locked.');
  const paths = (): string[] =>
    asked.map(({ path }) => path).filter((path) => path.startsWith('/api/start/') || path.includes('field-value'));
  expect(paths()).toEqual(['/api/start/plan-update', '/api/entity/field-value']);

  answers['/api/entity/field-value'] = { ok: true };
  on._zvsUpdNotify(true);
  await on._zvsUpdGo();
  expect(paths().slice(2)).toEqual([
    '/api/start/plan-update',
    '/api/entity/field-value',
    '/api/entity/field-value',
    '/api/start/after-update',
  ]);
  expect(stage()).toContain('Zip is now 12345');
  expect(compose).toHaveBeenCalledWith(expect.objectContaining({ to: 'a@b.example', source: 'start-update' }));
});

test('the day words, the groups of the record menu and the first card of a layout', () => {
  const now = new Date(2026, 2, 4, 9);
  expect(['2026-03-05', '2026-03-04', '2026-03-03', '2026-03-09', 'next spring', ''].map((day) => when(day, now))).toEqual([
    'Tomorrow',
    'Today',
    'Yesterday',
    'Mar 9',
    'next sprin',
    '',
  ]);
  expect(['Star', 'Edit fields', 'Pop out', 'Delete', 'Archive'].map(groupOf)).toEqual([0, 1, 2, 3, 3]);
  const layout = [
    { type: '__pages', pages: [{ id: 'p1', label: 'Main' }] },
    { type: 'notes', x: 1, y: 1, w: 6, h: 2, page: 'p1' },
  ];
  const seeded = _zvsGlanceSeed('company', layout);
  expect(seeded).toMatchObject([{ type: 'at_a_glance', page: 'p1', y: 1 }, {}, { type: 'notes', y: 4 }]);
  expect(_zvsGlanceSeed('company', seeded)).toBe(seeded);
  expect(_zvsGlanceSeed('opportunity', layout)).toBe(layout);
});

test('the record menu ticks what the record is marked as, and offers nothing that its page has out of reach', async () => {
  const record = { id: 'joerg', firstName: 'Jörg', lastName: 'Groß', email: 'j@gross.example', optedOut: true };
  answers['/api/entity/contact/joerg'] = { ok: true, record };
  await on._openEntityPage('contact', 'joerg');
  on._zvsRecMenu(document.getElementById('zvsRecMore')!);
  const entry = (label: string): HTMLButtonElement | undefined =>
    [...document.querySelectorAll<HTMLButtonElement>('#zvsRecMenu button')].find(({ textContent }) => textContent.trim() === label);
  expect([entry('Opted out')?.ariaChecked, entry('Mark inactive')?.ariaDisabled, entry('Ask')?.ariaChecked]).toEqual([
    'true',
    'true',
    null,
  ]);
});

test('a record that was renamed is offered once on the home page, by its new name', () => {
  for (const label of ['Bakery Gros', 'Bäckerei Groß']) on.trackRecentView({ type: 'company', id: 'gross', label });
  expect(recents().flatMap(({ id, label }) => (id === 'gross' ? label : []))).toEqual(['Bäckerei Groß']);
});
