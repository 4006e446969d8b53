import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { showPanel } from '#core/page/panels.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { SummaryCard, SummaryPage } from '../../shared/summary-page.ts';

const cardOf = (id: string, more: Partial<SummaryCard> = {}): SummaryCard => ({ id, kind: 'query', title: id, w: 12, h: 1, ...more });
// What `a` points at stands beside it.
const fields = ['a', 'aRef', 'b', 'c', 'd', 'e', 'f'].map((key) => ({ key, label: key.toUpperCase(), dataType: 'string' }));
let pages: SummaryPage[] = [];
const rows = [
  { id: '1', a: 'x'.repeat(100), b: '<b>y</b>' },
  { id: '2', b: '' },
];
const { asked, answers } = serve({
  '/api/query-meta': { ok: true, types: [{ type: 'company', label: 'Companies' }], fields },
  'GET /api/summary-pages': () => ({ ok: true, pages: structuredClone(pages) }),
  'POST /api/summary-pages': ({ page }: { page?: SummaryPage }) => ({ ok: true, page: page && { ...page, id: page.id || 'new' } }),
  '/api/entity-query': { ok: true, rows, count: 2, total: 7 },
});
await import('../index.ts');
await import('../second-half.ts');
const { _spState } = await import('./state.ts');

const order = (): string => _spState.pages[0]!.cards.map(({ id }) => id).join('');
const saves = (): number => asked.filter(({ path, body }) => path === '/api/summary-pages' && body).length;

beforeEach(async () => {
  openFrame();
  pages = [{ id: 'P', title: '', cards: [...'abcd'].map((id) => cardOf(id)) }];
  await showPanel('summary-pages');
});

test.each([
  [-1234567.891, '-1,234,567.89'],
  [1234.5, '1,234.5'],
  [999, '999'],
])('%d is written %s', (number, text) => expect(on._spThousands(number)).toBe(text));

test('an amount is money by its name or its format', () => {
  expect([
    on._spFmtNum(1234.567, 'auto', 'deal_value'),
    on._spFmtNum(-12.5, 'currency', 'x'),
    on._spFmtNum(1234.567, '', 'stage_age'),
  ]).toEqual(['$1,234.57', '$-12.5', '1,234.57']);
});

test('a card that is dragged takes the place of the one it is dropped on', () => {
  const before = saves();
  on._spLmReorder(1, 1);
  on._spLmReorder(undefined, 1);
  expect(saves()).toBe(before);
  on._spLmReorder(0, 2);
  expect(order()).toBe('bcad');
  on._spLmReorder(3, 1);
  expect(order()).toBe('bdca');
});

test('a card that was removed comes back to its place', () => {
  on._spRemoveCard('b');
  expect(order()).toBe('acd');
  const before = saves();
  [...document.querySelectorAll<HTMLElement>('.toast .acts button')].at(-1)!.click();
  expect(order()).toBe('abcd');
  return expect.poll(saves).toBe(before + 2);
});

test('a card is moved with the keys too, which stay with it', () => {
  on._spLayoutMgr();
  document.querySelector<HTMLElement>('#spLmGrid .sp-lm-tile')!.focus();
  const press = (key: string): boolean =>
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, altKey: true, bubbles: true }));
  for (const key of ['ArrowDown', 'ArrowDown', 'ArrowUp', 'ArrowLeft']) press(key);
  expect(order()).toBe('bacd');
  document.querySelector<HTMLDialogElement>('#spLayoutMgr')?.close();
});

test('a query card shows its rows as text, and its count once', async () => {
  const element = document.getElementById('spcard_a')!;
  const card = cardOf('a', { title: 'Share of deals', query: { type: 'company', fields: ['a', 'b'] } });
  on._spRenderCard(card, element);
  await on._spRunCard(card, element.querySelector('.sp-card-body')!, element);
  expect(element.querySelector('h2')?.textContent).toBe('Share of deals 2 of 7');
  expect([...element.querySelectorAll('td')].map(({ textContent }) => textContent)).toEqual([`${'x'.repeat(80)}…`, '<b>y</b>', '—', '']);
  expect(on._spListHtml(rows, ['a', 'b'], 'company').text).toContain('(untitled)');
  const deal = { id: 'd', name: 'Fish', amount: 176900, createdAt: '2024-11-09T11:02:00.000Z' };
  expect(on._spListHtml([deal], ['name', 'amount', 'createdAt'], 'opportunity').text).toMatch(/\$176,900 · .*Nov 9, 2024/);
  const person = { id: 'p', firstName: 'Dana', lastName: 'Castell', jobTitle: 'Buyer' };
  expect(on._spListHtml([person], ['firstName', 'lastName', 'jobTitle'], 'contact').text).toMatch(/Dana Castell[^]*: Buyer/);
  const lead = { id: 'l', name: 'Ann', status: 'waitlist', source: 'list-import', optIn: true };
  for (const draw of [on._spListHtml, on._spTableHtml]) {
    expect(draw([lead], ['name', 'status', 'source', 'optIn'], 'lead').text).toMatch(/Waitlist[^]*List import[^]*Yes/);
    expect(draw([deal], ['amount'], 'opportunity').text).toContain('$176,900');
    expect(draw([deal], ['createdAt'], 'opportunity').text).toContain('Nov 9, 2024');
  }
});

test('another type of record clears what named its fields, and the card is stored when the dialog is saved', async () => {
  on._spAddCard('query');
  await vi.waitFor(() => expect(document.getElementById('spcType')).not.toBeNull());
  const set = (id: string, value: string): unknown => Object.assign(document.querySelector<HTMLSelectElement>(`#${id}`)!, { value });
  set('spcSortDir', 'desc');
  on._spAddFilterRow({ field: 'a', op: 'in', value: 'Won, Lost' });
  set('spcType', 'company');
  await on._spModalTypeChange();
  expect(document.querySelectorAll('.sp-filter')).toHaveLength(0);
  expect(document.querySelectorAll('#spcCols :checked')).toHaveLength(5);
  document.querySelector<HTMLElement>('#spCardModal [type=submit]')?.click();
  await vi.waitFor(() => expect(order()).toHaveLength(4 + _spState.pages[0]!.cards[4]!.id.length));
  expect(_spState.pages[0]!.cards[4]?.query).toMatchObject({
    type: 'company',
    filters: [],
    sort: { field: '', dir: 'desc' },
    fields: [...'abcde'],
  });
});

test('a card keeps what it asks for when it is edited while no record has those fields', async () => {
  const query = {
    type: 'company',
    filters: [{ field: 'rare', op: 'eq', value: 'yes' }],
    sort: { field: 'late', dir: 'asc' as const },
    fields: ['a', 'seldom'],
  };
  _spState.pages[0]!.cards = [cardOf('a', { query })];
  on._spRenderPage();
  on._spEditCard('a');
  await vi.waitFor(() => expect(document.getElementById('spcTitle')).not.toBeNull());
  document.querySelector<HTMLInputElement>('#spcTitle')!.value = 'Named';
  document.querySelector<HTMLElement>('#spCardModal [type=submit]')?.click();
  await vi.waitFor(() => expect(_spState.pages[0]!.cards[0]).toMatchObject({ title: 'Named', query }));
});

test('a summary that fails leaves the one that the card keeps', async () => {
  const card = cardOf('a', { kind: 'ai', query: { type: 'company' }, ai: { prompt: ' ', lastResult: 'All well.', lastCount: 1 } });
  _spState.pages[0]!.cards = [card];
  on._spRenderPage();
  const body = (): string => document.querySelector('.sp-card-body')!.textContent;
  expect(body()).toContain('1 record');
  answers['/api/summary-ai'] = { ok: false, error: 'No AI is set up.', hint: 'Open Settings.' };
  await on._spAiGenerate('a');
  expect(body()).toContain('No AI is set up. Open Settings.');
  expect(document.querySelector('.sp-card-body button')?.textContent).toContain('Try again');
  on._spRenderPage();
  expect(body()).toContain('All well.');
  answers['/api/summary-ai'] = { ok: true, summary: 'Better.', count: 0 };
  await on._spAiGenerate('a');
  expect(body()).toContain('Better.Generated just now · 0 records');
});

test('a summary that comes while its card is being edited is kept with the edit', async () => {
  _spState.pages[0]!.cards = [cardOf('a', { kind: 'ai', query: { type: 'company' }, ai: { prompt: 'Briefly', lastResult: 'Old.' } })];
  on._spRenderPage();
  on._spEditCard('a');
  await vi.waitFor(() => expect(document.getElementById('spcPrompt')).not.toBeNull());
  answers['/api/summary-ai'] = { ok: true, summary: 'New.', count: 2 };
  await on._spAiGenerate('a');
  document.querySelector<HTMLTextAreaElement>('#spcPrompt')!.value = 'At length';
  document.querySelector<HTMLElement>('#spCardModal [type=submit]')?.click();
  await vi.waitFor(() => expect(_spState.pages[0]!.cards[0]?.ai).toMatchObject({ prompt: 'At length', lastResult: 'New.' }));
});

test('a double press on a template adds one page', async () => {
  const before = saves();
  await Promise.all([on._spUseTemplate('pipeline'), on._spUseTemplate('pipeline')]);
  expect(saves()).toBe(before + 1);
  await on._spUseTemplate('pipeline');
  expect(saves()).toBe(before + 2);
});

test('a page stays when the server can’t delete it, and says so', async () => {
  answers['POST /api/summary-pages'] = { ok: false, error: 'The disk is full.' };
  const deleting = on._spDeletePage();
  await vi.waitFor(() => document.querySelector<HTMLElement>('#confirmOkBtn')!.click());
  await deleting;
  expect([_spState.pages.length, document.getElementById('toasts')?.textContent]).toEqual([
    1,
    expect.stringContaining('The disk is full.'),
  ]);
});
