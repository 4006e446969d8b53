import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import { _ccAiRunKey } from './ai-field.ts';
import { _ccStatusChip } from './badges.ts';
import { _ccCompFieldVal, _ccComponentsFor, _ccResolveComponents } from './components.ts';
import { readable } from './flatten.ts';
import { listUnderWay } from './save.ts';
import { _ccLkNorm, _ccTableControl } from './structured.ts';

const blocks = [
  { id: 'b1', key: 'steps', label: 'Steps', input: 'checklist', dataType: 'checklist' },
  { id: 'b2', key: 'ramp', label: 'Ramp', input: 'text', dataType: 'string' },
  { id: 'b3', label: 'City', binding: { relation: 'company', field: 'city' } },
  { id: 'b4', key: 'level', label: 'Level', input: 'select', dataType: 'enum', options: ['Gold'] },
  { id: 'b5', key: 'signed', label: 'Signed', input: 'date', dataType: 'date' },
  { id: 'b6', key: 'budget', label: 'Budget', input: 'currency', dataType: 'currency' },
];
const rental = {
  type: 'rental',
  label: 'Rentals',
  fields: ['name', 'Day rate', 'Machine'],
  fieldTypes: { 'Day rate': 'currency', Machine: 'ref:machine' },
};
let layout: LayoutEntry[] = [];
openFrame();
const { asked, answers } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: { rental } },
  'GET /api/entity-layout': () => ({ ok: true, layout: structuredClone(layout) }),
  'POST /api/entity-layout': (sent: { layout: LayoutEntry[] }) => ((layout = sent.layout), { ok: true }),
  '/api/entity/company/c-1': { ok: true, record: { id: 'c-1', city: 'Bergen' } },
  '/api/entity/field-value': { ok: true },
  '/api/entity/custom-card': { ok: true },
  '/api/custom-cards': { ok: true, cards: {} },
});
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const card = (id: string): HTMLElement => document.querySelector<HTMLElement>(`.card[data-edkey="${id}"]`)!;
const sent = (path: string): unknown[] => asked.filter((one) => one.path === path && one.body).map(({ body }) => body);

beforeEach(async () => {
  // A list that is still being stored would be changed in place of the one below.
  await expect.poll(() => listUnderWay('opportunity', 'd-1', 'steps')).toBeUndefined();
  asked.length = 0;
  layout = [
    { type: 'cc_fields', ccTitle: 'Delivery', ccKind: 'blocks', ccBlocks: blocks, enabled: true, w: 6, h: 3 },
    { type: 'cc_text', ccTitle: 'Prices', ccKind: 'text', enabled: true, w: 6, h: 2 },
  ];
  const record = {
    id: 'd-1',
    name: 'Fish',
    companyId: 'c-1',
    steps: [{ t: 'Call', done: false }],
    ramp: '1 m',
    level: 'Platinum',
    signed: 'in spring',
    budget: 1250000,
  };
  await on._openEntityPage('opportunity', 'd-1', record);
  await vi.waitFor(() => expect(card('cc_fields').textContent).toContain('Bergen'));
});

test('what a card shows of related records and live lists follows their changes', async () => {
  answers['/api/entity/company/c-1'] = { ok: true, record: { id: 'c-1', city: 'Oslo' } };
  on._zvDataApply(new Set(['company']));
  await vi.waitFor(() => expect(card('cc_fields').textContent).toContain('Oslo'));
  answers['/api/entity/company/c-1'] = { ok: true, record: { id: 'c-1', city: 'Bergen' } };
});

test('a live list of deals has those that the page shows, for a partner as for a company', async () => {
  answers['/api/entity-opportunities/p-1'] = { ok: true, links: [{ name: 'Fish', record: { id: 'd-1', name: 'Fish' } }] };
  const entry = { type: 'cc_live', ccBlocks: [{ id: 'b1', component: 'deals' }], enabled: true, w: 6, h: 3 };
  const found = await _ccResolveComponents('partner', { id: 'p-1' }, [entry]);
  expect(found['deals']).toMatchObject([{ label: 'Fish', record: { id: 'd-1' } }]);
  expect(_ccComponentsFor('partner').map(({ id }) => id)).toEqual(['contacts', 'deals', 'account_data']);
});

test.each([
  ['amount', 176900, '$176,900'],
  ['amount', '$12,500', '$12,500'],
  ['closeDate', '2024-01-20', 'Jan 20, 2024'],
  ['createdAt', '2024-11-09T11:02:00.000Z', 'Nov 9, 2024'],
  ['nextStep', 'Call Ann,then write', 'Call Ann,then write'],
  ['accountTeam', [{ name: 'Elin Hale' }, { name: 'Idris Kaya' }], 'Elin Hale, Idris Kaya'],
  ['ratio', 12.5, '12.5'],
])('a live list shows the %s %j as %j', (key, value, text) =>
  expect(_ccCompFieldVal({ label: '', record: { id: 'd', [key]: value } }, key)).toBe(text),
);

test('a stored figure shows its value and its score, and one that was left empty nothing', () => {
  const metrics = [
    { label: 'Logins', value: '12 a day', score: 82 },
    { label: 'Speed', value: '64', score: 64 },
    { label: 'Desktop', value: '' },
  ];
  const data = { id: 'c', kind: 'scorecard', title: 'Health', data: { groups: [{ label: 'Use', metrics }] }, __cc: 'account_data' };
  const view = document.createElement('div');
  view.innerHTML = on._ccComponentRender('account_data', [{ label: 'Health', record: data }]).text;
  const facts = [...view.querySelectorAll('.facts > div')].map(({ textContent }) => textContent.replace(/\s+/g, ' '));
  expect(facts).toEqual(['Logins12 a day 82/100', 'Speed 64/100']);
});

test('a tick stores the whole list on the record that it belongs to', async () => {
  const box = card('cc_fields').querySelector<HTMLInputElement>('.cc-item input')!;
  box.click();
  expect(box.closest('.cc-block')?.textContent).toContain('1 / 1 done');
  await vi.waitFor(() => expect(sent('/api/entity/field-value')).toHaveLength(1));
  expect(sent('/api/entity/field-value')[0]).toMatchObject({ entityId: 'd-1', key: 'steps', value: [{ t: 'Call', done: true }] });
  answers['/api/entity/field-value'] = { ok: false, error: 'The disk is full.' };
  const ramp = card('cc_fields').querySelector<HTMLInputElement>('.field input')!;
  await on._ccFieldSave(Object.assign(ramp, { value: '2 m' }), 'cc_fields', 'b2', 'opportunity', 'd-1', 'ramp');
  answers['/api/entity/field-value'] = { ok: true };
  expect([on._entityDetailState?.record['ramp'], document.getElementById('toasts')?.textContent]).toEqual([
    '1 m',
    expect.stringContaining('The disk is full.'),
  ]);
});

test('an item that is taken off a list comes back in its place', async () => {
  const steps = [{ t: 'Call' }, { t: 'Write' }, { t: 'Visit' }].map((item) => ({ ...item, done: true }));
  on._entityDetailState!.record['steps'] = steps;
  const control = document.createElement('button');
  on._ccClRemove(control, 'cc_fields', 'b1', 'opportunity', 'd-1', 'steps', 1);
  const stored = (): unknown => on._entityDetailState?.record['steps'];
  expect(stored()).toEqual([steps[0], steps[2]]);
  [...document.querySelectorAll<HTMLElement>('.toast button')].findLast(({ textContent }) => textContent === 'Undo')!.click();
  await vi.waitFor(() => expect(sent('/api/entity/field-value')).toHaveLength(2));
  expect(stored()).toEqual(steps);
});

test('a tick counts for the item that is seen, though others have added one before it', async () => {
  const mine = { t: 'Call', done: false };
  on._entityDetailState!.record['steps'] = [{ t: 'Theirs', done: false }, mine];
  card('cc_fields').querySelector<HTMLInputElement>('.cc-item input')!.click();
  await vi.waitFor(() => expect(sent('/api/entity/field-value')).toHaveLength(1));
  expect(sent('/api/entity/field-value')[0]).toMatchObject({
    value: [
      { t: 'Theirs', done: false },
      { t: 'Call', done: true },
    ],
  });
});

test('an item is added to the one before it, though the record was read again before that one was stored', async () => {
  const add = (text: string): void =>
    on._ccClAdd(Object.assign(document.createElement('input'), { value: text }), 'cc_fields', 'b1', 'opportunity', 'd-1', 'steps');
  const asStored = structuredClone(on._entityDetailState!.record);
  add('Write');
  on._entityDetailState!.record = asStored;
  add('Meet');
  await vi.waitFor(() => expect(sent('/api/entity/field-value')).toHaveLength(2));
  expect(sent('/api/entity/field-value')[1]).toMatchObject({ value: [{ t: 'Call' }, { t: 'Write' }, { t: 'Meet' }] });
});

test('an item whose save failed goes with the next one', async () => {
  const add = (text: string): void =>
    on._ccClAdd(Object.assign(document.createElement('input'), { value: text }), 'cc_fields', 'b1', 'opportunity', 'd-1', 'steps');
  answers['/api/entity/field-value'] = { ok: false, error: 'The disk is full.' };
  add('Write');
  add('Meet');
  await vi.waitFor(() => expect(sent('/api/entity/field-value')).toHaveLength(2));
  answers['/api/entity/field-value'] = { ok: true };
  add('Sign');
  await vi.waitFor(() => expect(sent('/api/entity/field-value')).toHaveLength(3));
  const call = { t: 'Call', done: false };
  expect(sent('/api/entity/field-value')[2]).toMatchObject({ before: [call], value: [call, { t: 'Write' }, { t: 'Meet' }, { t: 'Sign' }] });
});

test('a deal is closed from a card as from anywhere, with its reason; what the app keeps itself is only read', async () => {
  const own = [
    { id: 'b1', key: 'stage', label: 'Stage', input: 'text', dataType: 'string', options: [] },
    { id: 'b2', key: 'companyId', label: 'Company ID', input: 'text', dataType: 'string', options: [] },
  ];
  layout = [{ type: 'cc_fields', ccTitle: 'Delivery', ccKind: 'blocks', ccBlocks: own, enabled: true, w: 6, h: 3 }];
  await on._openEntityPage('opportunity', 'd-3', { id: 'd-3', name: 'Ice', stage: 'Proposal', companyId: 'c-1' });
  await vi.waitFor(() => expect(card('cc_fields').textContent).toContain('c-1'));
  const controls = card('cc_fields').querySelectorAll<HTMLSelectElement>('.field select');
  expect([...controls].map(({ value }) => value)).toEqual(['Proposal']);
  const stage = Object.assign(controls[0]!, { value: 'Closed Won' });
  stage.dispatchEvent(new Event('change'));
  const asks = (): HTMLDialogElement | null => document.querySelector<HTMLDialogElement>('dialog[open]');
  await vi.waitFor(() => expect(asks()).not.toBeNull());
  asks()!.close();
  await vi.waitFor(() => expect(stage.value).toBe('Proposal'));
  expect(sent('/api/entity/field-value')).toEqual([]);
});

test('blocks move within their card, and the ends stay', async () => {
  const control = card('cc_fields');
  await on._ccBlockMove(control, 'cc_fields', 'b1', -1);
  expect(layout[0]?.ccBlocks).toEqual(blocks);
  await on._ccBlockMove(control, 'cc_fields', 'b1', 1);
  expect(layout[0]?.ccBlocks).toMatchObject([{ id: 'b2' }, { id: 'b1' }, { id: 'b3' }, {}, {}, {}]);
  expect(sent('/api/custom-cards').at(-1)).toMatchObject({ cards: [{ id: 'cc_fields', title: 'Delivery' }, { id: 'cc_text' }] });
});

test('a double click on Save adds one line, whose field keeps the letters of its label', async () => {
  on._ccBlockAdd('cc_fields');
  const dialog = document.querySelector<HTMLDialogElement>('#ccBlockModal')!;
  dialog.querySelector<HTMLSelectElement>('#ccbKind')!.value = 'field';
  dialog.querySelector<HTMLInputElement>('#ccbLabel')!.value = 'Übergabe (Région)';
  const save = [...dialog.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === 'Save')!;
  save.click();
  save.click();
  await vi.waitFor(() => expect(dialog.open).toBe(false));
  expect(layout[0]?.ccBlocks).toMatchObject([...blocks, { label: 'Übergabe (Région)', key: 'übergabe_région' }]);
  expect(sent('/api/field-defs')).toHaveLength(1);
});

test('a day is picked on a card, and a long text has several lines', async () => {
  const text = (key: string): object => ({ id: key, key, label: key, input: 'text', dataType: 'string' });
  layout[0]!.ccBlocks = [text('closeDate'), text('stageEnteredAt'), text('contract_notes')] as typeof blocks;
  await on._openEntityPage('opportunity', 'd-3', {
    id: 'd-3',
    name: 'Ice',
    closeDate: '2027-01-11',
    stageEnteredAt: '2026-12-03T15:05:00.000Z',
  });
  const shown = (): string[] =>
    [...card('cc_fields').querySelectorAll<HTMLInputElement>('.field :is(input, textarea)')].map(({ type }) => type);
  await vi.waitFor(() => expect(shown()).toEqual(['date', 'textarea']));
});

test('a card offers the fields of its type that this record leaves empty, and none that the app keeps for itself', async () => {
  const listed = { columns: [], bulkFields: [], availableFields: ['companyPhone', 'emailsSent'], readonlyFields: ['emailsSent'] };
  answers['/api/entity-columns'] = { ok: true, ...listed };
  const record = {
    id: 'c-1',
    companyName: 'Polar',
    companyLogo: 'data:image/png;base64,AA',
    photo: 'data:image/png;base64,AA',
    updatedByInstallId: 'inst_1',
  };
  expect((await on._ccAvailableFields('company', record)).map(({ key }) => key)).toEqual(['companyName', 'companyPhone']);
});

test('what a field of a user’s own type holds is known on its cards, too', async () => {
  const record = { id: 'r-1', name: 'R1', 'Day rate': 560, Machine: 'Digger', MachineRef: 'machine:m-1', companyId: 'c-1' };
  layout = [{ type: 'cc_bill', ccKind: 'blocks', ccBlocks: [{ id: 'b1', key: 'Day rate', dataType: 'string' }], enabled: true }];
  await on._openEntityPage('rental', 'r-1', record);
  await vi.waitFor(() => expect(card('cc_bill').querySelector('input')?.value).toBe('$560'));
  delete answers['/api/entity-columns'];
  const offered = await on._ccAvailableFields('rental', record);
  expect(offered.map(({ key, dataType }) => [key, dataType])).toEqual([
    ['Day rate', 'currency'],
    ['Machine', 'string'],
    ['name', 'string'],
  ]);
});

test('a table that stands on another card too has its columns there', async () => {
  const definition = { label: 'Rooms', input: 'table', dataType: 'table', options: ['Room', 'Probes', 'Since'] };
  answers['GET /api/field-defs'] = { ok: true, fieldDefs: { 'opportunity:rooms': definition } };
  const rooms = (await on._ccAvailableFields('opportunity', null)).find(({ key }) => key === 'rooms')!;
  const view = document.createElement('div');
  view.innerHTML = _ccTableControl(
    { id: 'b9', ...rooms },
    [['Dock', '4', '2024']],
    'cc_fields',
    'b9',
    'opportunity',
    'd-1',
    'rooms',
    false,
  ).text;
  expect([...view.querySelectorAll('th, td')].map(({ textContent }) => textContent)).toEqual([
    'Room',
    'Probes',
    'Since',
    'Dock',
    '4',
    '2024',
  ]);
});

test('a table on the card of a user’s own type is no text field of the type, where it could be typed over', async () => {
  Object.assign(answers, { '/api/field-defs': { ok: true, fieldDefs: {} }, '/api/entity-type/add-field': { ok: true } });
  await on._ccRegisterField('rental', 'costs', { dataType: 'table' });
  await on._ccRegisterField('rental', 'deposit', { dataType: 'currency' });
  expect(sent('/api/entity-type/add-field')).toEqual([{ type: 'rental', field: 'deposit' }]);
});

test('an AI field that gets another label finds its earlier answers', () => {
  const field = { id: 'b9', key: 'next_step', label: 'Next step', input: 'ai', prompt: 'What now?' };
  expect([_ccAiRunKey(field), _ccAiRunKey({ ...field, label: 'To do' })]).toEqual(['Next step (b9)', 'Next step (b9)']);
});

test('a choice that is still empty can be pressed', async () => {
  await on._openEntityPage('opportunity', 'd-2', { id: 'd-2', name: 'Ice', companyId: 'c-1' });
  await vi.waitFor(() => expect(card('cc_fields').querySelector('select')?.value).toBe(''));
  expect(card('cc_fields').querySelector('select')!.getBoundingClientRect().height).toBeGreaterThan(15);
});

test('an answer of the AI stands in its field without Markdown', async () => {
  const field = { id: 'b9', key: 'wants', label: 'Wants', input: 'ai', prompt: 'What do they want?' };
  layout[0]!.ccBlocks = [...blocks, field];
  answers['/api/ai/run-prompt'] = { ok: true, text: '## In short\n**Sensors** by March.' };
  await on._ccAiRunField(document.createElement('button'), 'cc_fields', 'b9', 'opportunity', 'd-1', 'wants');
  expect(sent('/api/entity/field-value').at(-1)).toMatchObject({ key: 'wants', value: 'In short\nSensors by March.' });
});

test('the contact of a deal is chosen on a card, and never typed over', async () => {
  layout[0]!.ccBlocks = [{ id: 'b9', key: 'contactName', label: 'Buyer', input: 'text', dataType: 'string' }];
  await on._openEntityPage('opportunity', 'd-3', { id: 'd-3', name: 'Ice', contactId: 'p-1', contactName: 'Ida Holm' });
  await vi.waitFor(() => expect(card('cc_fields').textContent).toContain('Ida Holm'));
  expect(card('cc_fields').querySelector('input')).toBeNull();
  [...card('cc_fields').querySelectorAll('button')].find(({ textContent }) => textContent === 'Ida Holm')!.click();
  expect(document.querySelector<HTMLDialogElement>('#refPicker')?.open).toBe(true);
  on._refClose();
});

test('people on a card are read by their names', () => {
  const team = [{ name: 'Ida Holm', email: 'ida@polar.example', isOwner: true }, { name: 'Jon O’Brien' }];
  expect([readable('accountTeam', team), readable('guests', team)]).toEqual(['★ Ida Holm, Jon O’Brien', 'Ida Holm, Jon O’Brien']);
});

test.each(['Active', 'Inactive', 'Qualified', 'Unqualified'])('%s is green only where it is good news', (status) =>
  expect(String(_ccStatusChip(status)).includes('green')).toBe(!/^(in|un)/i.test(status)),
);

test('a text card becomes a table with totals, and cancelling keeps its text', async () => {
  const own = card('cc_text');
  on._ccEditOpen(own);
  on._ccConvertToTable(own.querySelector('.cc-tblbar button')!);
  on._ccEditClose(own.querySelector('.cc-edit')!);
  expect([own.querySelector('.cc-tbled'), own.querySelector('.cc-view')?.textContent]).toEqual([null, 'Empty']);
  on._ccEditOpen(own);
  on._ccConvertToTable(own.querySelector('.cc-tblbar button')!);
  const cells = [...own.querySelectorAll<HTMLInputElement>('.cc-tbled tbody input')];
  for (const [at, value] of ['Logger', '3', '$12.50'].entries()) {
    cells[at]!.value = value;
    cells[at]!.dispatchEvent(new Event('change'));
  }
  await on._ccEditSave(own.querySelector('.cc-edit')!, 'cc_text', 'opportunity', 'd-1');
  expect([...own.querySelectorAll('.cc-total td')].map(({ textContent }) => textContent)).toEqual(['Total', '3', '12.5', '37.5']);
});

test('who removes a column is told which other is worked out with it', () => {
  const own = card('cc_text');
  on._ccEditOpen(own);
  on._ccConvertToTable(own.querySelector('.cc-tblbar button')!);
  const remove = (at: number): void => own.querySelectorAll<HTMLElement>('.cc-tbled [aria-label="Remove this column"]')[at]!.click();
  const told = (): string => document.getElementById('toasts')?.textContent ?? '';
  remove(0);
  expect(told()).not.toContain('worked out');
  remove(0);
  expect(told()).toContain('“Total” is worked out with “Qty”');
  on._ccEditClose(own.querySelector('.cc-edit')!);
});

test('a value that its input has no place for is shown all the same, and money as money', () => {
  const shown = [...card('cc_fields').querySelectorAll<HTMLInputElement>('.field :is(input, select)')];
  expect(shown.map(({ value }) => value)).toEqual(['1 m', 'Platinum', 'in spring', '$1,250,000']);
});

test.each([
  ['http://files:8080/a', 'http://files:8080/a'],
  [' youtu.be/x ', 'https://youtu.be/x'],
  ['see below', ''],
])('the link %j is kept as %j', (typed, kept) => expect(_ccLkNorm(typed)).toBe(kept));

test('days and phone numbers have no total', () => {
  const cols = ['what', 'due', 'phone', 'cost'].map((key) => ({ key }));
  const row = { what: 'Logger', due: '2027-01-03', phone: '503-555-0148', cost: '€1,200' };
  const view = document.createElement('div');
  view.innerHTML = on._ccTableViewHtml({ cols, rows: [row, row] }).text;
  expect([...view.querySelectorAll('.cc-total td')].map(({ textContent }) => textContent)).toEqual(['Total', '', '', '2,400']);
});

test('what is typed on a text card waits for whoever leaves the record, until it is saved or given up', async () => {
  const area = (): HTMLTextAreaElement => card('cc_text').querySelector('.cc-ta')!;
  on._ccEditOpen(card('cc_text'));
  area().value = 'From 12.50 on';
  area().dispatchEvent(new Event('input', { bubbles: true }));
  await on._openEntityPage('opportunity', 'd-2', { id: 'd-2', name: 'Ice' });
  await on._openEntityPage('opportunity', 'd-1', { id: 'd-1', name: 'Fish', companyId: 'c-1' });
  await vi.waitFor(() => expect(card('cc_text').textContent).toContain('not saved yet'));
  on._ccEditOpen(card('cc_text'));
  expect(area().value).toBe('From 12.50 on');
  on._ccEditClose(area());
  on._ccEditOpen(card('cc_text'));
  expect(area().value).toBe('');
  on._ccEditClose(area());
});

test.each([
  ['plain', 'checklist', ''],
  [[{ text: 'A' }, { text: '' }, { text: 'B' }], '', 'A\n\nB'],
  [[['a', null, 'c'], 'no row'], 'table', 'a |  | c  ;  '],
  [[{ url: 'https://a.example', label: '' }], '', 'https://a.example'],
  [{ text: 'Saved' }, '', 'Saved'],
])('%j as %s reads %j', (value, dataType, text) => expect(on._ccFlattenValue(value, dataType)).toBe(text));
