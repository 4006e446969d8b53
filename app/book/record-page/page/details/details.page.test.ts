import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import type { Served } from '#core/page/testing.ts';
import type { TypeDefinition } from '#book/records/shared/type-definition.ts';
import { openBoard, section } from '../testing.ts';
import { plainFields } from './body.ts';

const definition: TypeDefinition = {
  type: 'boat',
  labelSingular: 'Boat',
  fields: ['name', 'hull', 'cardId', 'price', 'Crew', 'secret'],
  hiddenFields: ['Secret'],
  removedFields: ['Rig'],
};
let served: Served;
const card = (): HTMLElement => document.querySelector<HTMLElement>('.card[data-edkey=entity_details]')!;
const input = (name: string): HTMLInputElement => card().querySelector<HTMLInputElement>(`[name="${name}"]`)!;
const eye = (name: string): HTMLElement => input(name).closest('.cell')!.querySelector<HTMLElement>('.eye')!;
const sent = (path: string): unknown => served.asked.findLast((one) => one.path === path && one.body)?.body;
const toasts = (): string[] => [...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent);

async function open(record: object): Promise<void> {
  served = await openBoard([{ type: 'entity_details', enabled: true, x: 1, y: 1, w: 6, h: 6 }]);
  Object.assign(on, { _edtDef: (type: string) => (type === 'boat' ? definition : undefined), _fillOwnerDatalist: () => {} });
  Object.assign(on._entityDetailState!.record, record);
  on._hiddenCardFields = { boat: ['hull'], contact: ['phone'] };
  served.asked.length = 0;
  await on._entityDetailRefresh();
}

// The kind of a list that was made from a view is a word for the app alone.
const ofView = { kind: 'rules', colFilters: {} };
beforeEach(() =>
  open({ ...ofView, hull: 'oak', price: 1200, length: '38 ft', createdAt: '2026-01-01T08:00:00Z', secret: 'x', rig: 'sloop' }),
);

test.each([
  ['winRate', 'Win Rate'],
  ['hqLocation', 'HQ Location'],
  ['annualARR', 'Annual ARR'],
  ['company_name', 'Company Name'],
  ['created_by', 'Created By'],
  ['linkedInUrl', 'LinkedIn URL'],
  ['_', ''],
])('%s reads %s', (key, label) => {
  expect(on._edtHumanize(key)).toBe(label);
});

test('the fields of a type come first, then what else the record holds, then what the app keeps', () => {
  expect(on._edtFieldKeys('boat')).toEqual(['hull', 'price', 'Crew']);
  expect(on._edtGroupKeys(['length', 'crew', 'createdAt', 'PRICE', 'hull'], 'boat')).toEqual({
    main: ['hull', 'PRICE', 'crew'],
    more: ['length'],
    sys: ['createdAt'],
  });
  expect([on._edtFmtDate('2026-08-10'), on._edtFmtDate('2026-08-10T09:00')]).toEqual(['Mon, Aug 10, 2026', '2026-08-10T09:00']);
  const text = card().querySelector('.card-body')!.textContent.replace(/\s+/g, ' ');
  expect(text).toMatch(/^Price\$1,200Not filled in CrewAdditional fieldsLength38 ftKept by the appCreated at/);
});

test('what the app counts is nothing to fill in', async () => {
  const drawn = plainFields({ type: 'on_market', record: {}, keys: ['seller', 'buyerFits'] });
  expect(drawn.text).toContain('Seller');
  expect(drawn.text).not.toContain('Buyer fits');
});

test('what another card shows alone is neither read nor typed here', async () => {
  section('moorings', { fits: ['boat'], recordFields: ['moorCode'] });
  section('berths', { fits: ['harbour'], recordFields: ['berth'] });
  await open({ moorCode: 'Elm 1', berth: 'North 4' });
  expect(card().textContent).not.toContain('Elm 1');
  await on._edtDetailsEdit();
  expect([input('moorCode'), input('berth').value]).toEqual([null, 'North 4']);
});

test('what a field pointed at before it was typed over is no field to fill in', async () => {
  await open({ berth: 'North 4', berthRef: '' });
  expect(card().textContent.replace(/\s+/g, ' ')).toMatch(/Berth ?North 4/);
  expect(card().textContent).not.toContain('Berth ref');
  await on._edtDetailsEdit();
  expect([input('berth').value, input('berthRef')]).toEqual(['North 4', null]);
});

test('saving sends what was typed, new fields under keys of their own, and the fields that were hidden', async () => {
  await on._edtDetailsEdit();
  expect([on._edtEdit, eye('hull').title]).toEqual([true, 'Hidden on this card — click to show']);
  for (const name of ['hull', 'price', 'price', 'length']) eye(name).click();
  input('length').value = '40 ft';
  on._edtAddFieldRow();
  input('newValue1').value = 'Astoria';
  const said = (): string | undefined => card().querySelector('header [role=status]')?.textContent;
  for (const [name, why] of [
    ['', 'Name the new field'],
    ['Hull', 'Hull is here already'],
  ] as const) {
    input('newName1').value = name;
    await on._edtDetailsSave();
    expect([said(), sent('/api/entity/boat')]).toEqual([why, undefined]);
  }
  input('newName1').value = 'Home port!';
  served.answers['/api/entity/boat'] = {
    ok: true,
    id: 'b-1',
    record: { id: 'b-1', name: 'Nautilus', length: '40 ft', home_port: 'Astoria' },
  };
  served.answers['GET /api/config'] = { hiddenCardFields: { boat: ['hull', 'sail'], contact: ['phone'] } };
  served.answers['POST /api/config'] = { ok: true };
  await on._edtDetailsSave();
  expect(sent('/api/entity/boat')).toEqual({ record: { id: 'b-1', length: '40 ft', home_port: 'Astoria' }, existing: true });
  expect(sent('/api/config')).toEqual({ hiddenCardFields: { boat: ['sail', 'length'], contact: ['phone'] } });
  await vi.waitFor(() => expect([on._edtEdit, card().textContent]).toEqual([false, expect.stringContaining('Astoria')]));
});

test('a lead that became a contact stays as it was', async () => {
  on._entityDetailState!.type = 'lead';
  on._entityDetailState!.record['converted'] = true;
  await on._edtDetailsEdit();
  expect([on._edtEdit, toasts()]).toEqual([false, ['Converted lead — locked']]);
});

test('a form is filled and saved by keys alone; Escape leaves it while nothing was changed', async () => {
  const press = (key: string): boolean =>
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  await on._edEditFields();
  expect(document.activeElement).toBe(input('name'));
  press('Escape');
  await vi.waitFor(() => expect(on._edtEdit).toBe(false));
  await on._edEditFields();
  input('name').value = 'Argo';
  press('Escape');
  served.answers['/api/entity/boat'] = { ok: true, id: 'b-1', record: { id: 'b-1', name: 'Argo' } };
  press('Enter');
  await vi.waitFor(() => expect(on._edtEdit).toBe(false));
  expect(sent('/api/entity/boat')).toEqual({ record: { id: 'b-1', name: 'Argo' }, existing: true });
});

test('only the card that holds the form can save it: neither one that grows with it nor a shared view', async () => {
  section('account');
  const layout = ['entity_details', 'account'].map((type, at) => ({ type, enabled: true, x: 1, y: 1 + 4 * at, w: 6, h: 4 }));
  await openBoard(layout);
  await on._edEditFields();
  const saves = (root: ParentNode): (string | undefined)[] =>
    [...root.querySelectorAll('header button')].flatMap((one) =>
      one.textContent.trim() === 'Save' ? one.closest<HTMLElement>('.card')!.dataset['edkey'] : [],
    );
  expect(saves(document)).toEqual(['entity_details']);
  const view = document.createElement('div');
  Object.assign(on, { _roomSectionBody: (type: string) => html`<p>${type}</p>` });
  view.innerHTML = on._edViewBoard(layout, { mode: 'room', type: 'boat', scope: 'boat', id: 'b-1', record: { id: 'b-1' }, docs: [] }).text;
  expect([view.querySelectorAll('.card').length, saves(view)]).toEqual([2, []]);
});

test('from another page of the record the form is led to, and not left unseen', async () => {
  const pages = ['a', 'b'].map((id) => ({ id, label: id }));
  await openBoard([
    { type: '__pages', pages },
    { type: 'entity_details', enabled: true, page: 'a', x: 1, y: 1, w: 6, h: 6 },
  ]);
  on._edShowPage('b');
  await on._edEditFields();
  expect([card().checkVisibility(), document.activeElement]).toEqual([true, input('name')]);
  input('name').value = 'Argo';
  on._edShowPage('b');
  await on._edEditFields();
  expect([card().checkVisibility(), input('name').value]).toEqual([true, 'Argo']);
});

test('what a partner that was an account holds under two names is asked for once', async () => {
  const { _edtDetailsForm } = await import('./form.ts');
  const [site, phone] = ['https://corvane.example', '(860) 555-0156'];
  const names = { name: 'Corvane', companyName: 'Corvane', website: site, url: site, companyUrl: site, phone, companyPhone: phone };
  const box = document.createElement('div');
  const fields = ['name', 'website', 'partnerType', 'phone'];
  Object.assign(on, { _edtDef: () => ({ type: 'partner', labelSingular: 'Partner', fields }) });
  box.innerHTML = _edtDetailsForm({
    mode: 'entity',
    scope: 'partner',
    docs: [],
    type: 'partner',
    id: 'p-1',
    record: { id: 'p-1', ...names, companyCity: 'Hartford' },
  }).text;
  expect([...box.querySelectorAll('input')].map(({ name }) => name)).toEqual([...fields, 'companyCity']);
});

test('what the app counts itself is shown, and not to be typed', async () => {
  const { _edtDetailsForm } = await import('./form.ts');
  const fields = ['name', 'listPrice', 'buyerFits'];
  Object.assign(on, { _edtDef: () => ({ type: 'on_market', labelSingular: 'Listing', fields }) });
  const record = { id: 'l-1', name: '4 Elm St', listPrice: 1, buyerFits: 3 };
  const box = document.createElement('div');
  box.innerHTML = _edtDetailsForm({ mode: 'entity', scope: 'on_market', docs: [], type: 'on_market', id: 'l-1', record }).text;
  expect([...box.querySelectorAll('input')].map(({ name }) => name)).toEqual(['name', 'listPrice']);
  expect(box.querySelector('.locked')?.textContent).toContain('Buyer fits');
});

test('the words that a field of a user’s own type was given are chosen in its form', async () => {
  const { _edtDetailsForm } = await import('./form.ts');
  const before = on._fmChoicesOf;
  const _fmChoicesOf = (_: string, field: string): string[] | undefined => (field === 'invoice' ? ['', 'Open', 'Paid'] : undefined);
  Object.assign(on, { _edtDef: () => ({ type: 'rental', fields: ['name', 'invoice', 'place'] }), _fmChoicesOf });
  const box = document.createElement('div');
  const record = { id: 'r-1', name: 'R1', invoice: 'Written off' };
  box.innerHTML = _edtDetailsForm({ mode: 'entity', scope: 'rental', docs: [], type: 'rental', id: 'r-1', record }).text;
  Object.assign(on, { _fmChoicesOf: before });
  const list = box.querySelector('select');
  expect([list?.name, list?.value]).toEqual(['invoice', 'Written off']);
  expect([...(list?.options ?? [])].map(({ value }) => value)).toEqual(['', 'Written off', 'Open', 'Paid']);
});
