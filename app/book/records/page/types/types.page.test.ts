import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { registerSection } from '#core/page/sections.ts';
import type { NavItem } from '#frame/navigation/shared/nav-item.ts';
import type { CardDesign } from '../../shared/card-design.ts';
import { _ceSlug } from '../../shared/slug.ts';
import type { TypeDefinition } from '../../shared/type-definition.ts';
import type { PageDefault, TypeRequest } from '../../shared/type-routes.ts';
import { find, openLists } from '../testing.ts';
import { _edtDefByType, wordFor } from '../types.ts';

const types: { [type: string]: TypeDefinition } = {};
const { answers, asked } = await openLists({
  'GET /api/entity-types': () => ({ ok: true, types }),
  'POST /api/entity-types': (sent: TypeRequest) => {
    if (sent.label === 'Refused') return { ok: false, error: 'The store is full.' };
    const typeDef = { ...sent, relatedCards: [] } as TypeDefinition;
    types[sent.type] = typeDef;
    return { ok: true, typeDef };
  },
});
await on.goPanel('entity-types');

const press = (name: string): void =>
  [...document.querySelectorAll('button')].find((button) => (button.ariaLabel ?? button.textContent).trim() === name)!.click();
const type = (id: string, text: string): void => {
  const control = find<HTMLInputElement>(`#${id}`);
  control.value = text;
  control.dispatchEvent(new Event('input', { bubbles: true }));
};
const saved = (): unknown => asked.findLast(({ path, body }) => path === '/api/entity-types' && body)?.body;
const toast = (): string | null | undefined => document.querySelector('#toasts > :last-child .toast-title')?.textContent;

test('a label becomes a key that the store takes', () => {
  const cases = [
    ['Job Sites', 'job_sites'],
    ['  Hello--World!', 'hello_world'],
    ['3D Printers', 'e_3d_printers'],
    ['Café', 'caf'],
    ['2024', 'e_2024'],
    ['Constructor', 'e_constructor'],
  ];
  for (const [label, key] of cases) expect(_ceSlug(label), label).toBe(key);
  expect(_ceSlug('!!!')).toMatch(/^entity_[a-z\d]{4}$/);
});

test('within a sentence a type keeps the capitals of a name', () => {
  for (const [type, label] of Object.entries({ ferry: 'Ferries', atm: 'ATMs', tower: 'Tall Towers' }))
    _edtDefByType[type] = { type, label } as TypeDefinition;
  expect(['ferry', 'atm', 'tower'].map((type) => wordFor(type, 2))).toEqual(['Ferries', 'ATMs', 'Tall Towers']);
  for (const type of ['ferry', 'atm', 'tower']) delete _edtDefByType[type];
});

test('a new type needs no more than a name and its fields; it gets its list and a place in the menu', async () => {
  expect(find('#etTypes').textContent).toContain('No custom entity types yet');
  press('+ New Entity Type');
  await vi.waitFor(() => find('#etCcCards .hint'));
  type('etLabel', 'Ferries');
  type('etFields', 'harbour, Harbour,\n price, home port');
  find<HTMLSelectElement>('[data-field=price]').value = 'currency';
  type('etFields', 'harbour, price');
  press('Add a card');
  find<HTMLSelectElement>('#etRelated select').value = 'contact';
  find('#etRelated select').dispatchEvent(new Event('input', { bubbles: true }));
  press('Create Entity Type');
  await vi.waitFor(() => expect(document.querySelector('#entityTypeModal')).toBeNull());
  expect(saved()).toMatchObject({
    type: 'ferries',
    label: 'Ferries',
    labelSingular: 'Ferry',
    fields: ['name', 'harbour', 'price'],
    fieldTypes: { price: 'currency' },
    relatedCards: [{ targetType: 'contact' }],
  });
  await vi.waitFor(() =>
    expect(on._navItems).toMatchObject([{ type: 'divider' }, { id: 'custom:ferries', label: 'Ferries' } satisfies NavItem]),
  );
  expect(find('#etTypes').textContent).toContain('name, harbour, price');
});

test('a field that was added elsewhere while the editor was open stays, and one that was removed there stays away', async () => {
  await on._etEditType('ferries');
  Object.assign(types['ferries']!, { fields: ['name', 'price', 'crew'], fieldTypes: { price: 'currency', crew: 'number' } });
  type('etFields', 'name, harbour, price, length');
  find<HTMLSelectElement>('[data-field=length]').value = 'number';
  await on._etSave();
  expect(saved()).toEqual({
    type: 'ferries',
    edit: true,
    fields: ['name', 'price', 'length', 'crew'],
    fieldTypes: { price: 'currency', length: 'number', crew: 'number' },
  });
});

test('what can’t be saved stays in the editor and says why', async () => {
  await on._etEditType('ferries');
  expect(find<HTMLInputElement>('#etType').readOnly).toBe(true);
  type('etLabel', 'Refused');
  await on._etSave();
  expect([find('#etError').textContent, saved()]).toMatchObject(['The store is full.', { edit: true, type: 'ferries' }]);
  find<HTMLDialogElement>('#entityTypeModal').close();
  await vi.waitFor(() => expect(document.querySelector('#entityTypeModal')).toBeNull());
  await on._etEditType('lead');
  expect([toast(), document.querySelector('#entityTypeModal')]).toEqual(['Leads is a built-in type', null]);
  await on._etEditType('constructor');
  expect(toast()).toBe('Entity type not found');
});

test('an AI drafts the whole type, which is stored when the user says so', async () => {
  await on._etModalOpen();
  type('etAiDesc', 'Boats we service');
  answers['/api/ai/draft-entity'] = { ok: false, error: 'No AI is set up yet.' };
  await on._etAiDraft();
  expect([toast(), find('#etAiStatus').textContent]).toEqual(['No AI is set up yet.', '']);
  const def = {
    type: 'boat',
    label: 'Boats',
    labelSingular: 'Boat',
    icon: 'no such',
    description: 'Afloat',
    fields: ['name', 'berth'],
    capabilities: ['notes'],
    relatedCards: [{ label: 'Owners', targetType: 'contact' }],
  };
  const late = Promise.withResolvers<object>();
  answers['/api/ai/draft-entity'] = () => late.promise;
  const drafting = on._etAiDraft();
  const left = find<HTMLDialogElement>('#entityTypeModal');
  left.close();
  await expect.poll(() => left.isConnected).toBe(false);
  await on._etModalOpen();
  late.resolve({ ok: true, def });
  await drafting;
  expect(find<HTMLInputElement>('#etLabel').value).toBe('');
  answers['/api/ai/draft-entity'] = { ok: true, def };
  type('etAiDesc', 'Boats we service');
  await on._etAiDraft();
  expect(find('#etAiStatus').textContent).toBe('Drill-downs: Owners → contact');
  // The app has a page of that name, and the menus only that one.
  const reserved = vi.spyOn(on, '_navReservedLabels').mockReturnValue(new Set([def.label.toLowerCase()]));
  await on._etSave();
  reserved.mockRestore();
  expect(saved()).toMatchObject({ ...def, icon: 'grid' });
  expect(document.querySelector('#toasts > :last-child')?.textContent).toContain('It is not in your sidebar');
});

test('the pages of new types start with the usual cards, and never with one that only another type can have', async () => {
  const section = { renderEntity: () => html``, desc: '' };
  registerSection({ ...section, type: 'contacts', label: 'Contacts' });
  registerSection({ ...section, type: 'racers', label: 'Racers', fits: ['race'] });
  registerSection({ ...section, type: 'clips', label: 'Clips' });
  answers['/api/entity-page-default'] = { ok: true };
  await on._etShowView('page');
  expect(find('#epdCards').textContent).not.toContain('Racers');
  on._epdToggle('clips', true);
  await on._epdSave();
  const pageCards = (asked.findLast(({ path }) => path === '/api/entity-page-default')?.body as PageDefault | undefined)?.pageCards;
  expect(pageCards).toEqual(expect.arrayContaining(['contacts', 'clips']));
  expect(pageCards).not.toContain('racers');
  await on._etShowView('types');
});

test('a preset is enabled once; a pack gets only those that are missing', async () => {
  const enable = find<HTMLButtonElement>('[data-preset=project]');
  answers['POST /api/entity-types'] = { ok: false, error: '' };
  await on._etEnablePreset('project', enable);
  expect([toast(), enable.textContent, enable.disabled]).toEqual(['Could not enable', '+ Enable', false]);
  const made: string[] = [];
  answers['POST /api/entity-types'] = (sent: TypeRequest) => (
    made.push(sent.type),
    (types[sent.type] = sent as TypeDefinition),
    { ok: true, typeDef: sent }
  );
  expect(await on._etEnablePackPresets(['', 'boat', 'project', 'no_such', 'ticket'])).toEqual(['Projects', 'Tickets']);
  expect(made).toEqual(['project', 'ticket']);
  await on._etRenderList();
  expect(document.querySelector('[data-preset=project]')).toBeNull();
});

test('a deleted type leaves the menu, the import and its page', async () => {
  vi.spyOn(on, 'showConfirm').mockResolvedValue(true);
  await on.goPanel('custom:boat');
  answers['DELETE /api/entity-types/boat'] = () => (delete types['boat'], { ok: true, recordsDeleted: 2 });
  await on._etDelete('boat');
  expect([toast(), on._navItems.map(({ id }) => id)]).toEqual(['Deleted "boat" + 2 records', expect.not.arrayContaining(['custom:boat'])]);
  expect(document.getElementById('panel-custom:boat')).toBeNull();
});

test('the menu follows a type that was renamed while no window was open, but not over a name of the user’s own', async () => {
  Object.assign(types, {
    barge: { type: 'barge', label: 'Barges' },
    kayak: { type: 'kayak', label: 'Kayaks' },
    punt: { type: 'punt', label: 'Punts' },
  });
  on._navItems.push(
    { id: 'custom:barge', label: 'Scows', typeLabel: 'Scows' },
    { id: 'custom:kayak', label: 'kayak' },
    { id: 'custom:punt', label: 'For hire', typeLabel: 'Flats' },
  );
  await on._loadCustomEntityNav();
  const named = (id: string): string | undefined => on._navItems.find((item) => item.id === id)?.label;
  expect(['custom:barge', 'custom:kayak', 'custom:punt'].map(named)).toEqual(['Barges', 'Kayaks', 'For hire']);
  for (const type of ['barge', 'kayak', 'punt']) delete types[type];
  await on._loadCustomEntityNav();
});

test('a window that shows the records of a type leaves them when another removes it', async () => {
  types['raft'] = { type: 'raft', label: 'Rafts' };
  await on._loadCustomEntityNav();
  await on.goPanel('custom:raft');
  const went = vi.spyOn(on, 'goPanel');
  delete types['raft'];
  await on._loadCustomEntityNav();
  expect(went).toHaveBeenCalledExactlyOnceWith('summary');
});

test('an open record follows how another window arranged the cards of its type', async () => {
  const ferry = { type: 'ferry', fields: ['name', 'harbour'] } as TypeDefinition;
  types['ferry'] = ferry;
  await on._loadCustomEntityNav();
  const redraw = vi.fn(async () => {});
  Object.assign(on, { _entityDetailState: { type: 'ferry', id: 'f-1' }, _entityDetailRefresh: redraw });
  types['ferry'] = { ...ferry, cardLayout: { hero: ['harbour'], groups: [] } as unknown as CardDesign };
  on._zvDataApply(new Set(['entity_def']));
  await vi.waitFor(() => expect(redraw).toHaveBeenCalledOnce());
  expect(_edtDefByType['ferry']?.cardLayout?.hero).toEqual(['harbour']);
  delete types['ferry'];
  Object.assign(on, { _entityDetailState: null });
  await on._loadCustomEntityNav();
});

test('an export has the chosen types; a pack file that brings nothing new says so', async () => {
  await on._etShowView('packs');
  type('vpLabel', '2024 Sales!');
  find('#vpTypes [data-type=ferries]').click();
  answers['/api/verticals/export'] = { ok: true, pack: { id: 'sales_', types: [{}] }, dropped: [{ type: 'x', why: 'gone' }] };
  await on._vpExport();
  const { query } = asked.findLast(({ path }) => path === '/api/verticals/export')!;
  expect([query.get('id'), query.get('types')]).toEqual(['sales_', 'project,ticket']);
  expect(document.querySelector('#toasts > :last-child')?.textContent).toMatch(/Exported 1 entity type\s+1 item\(s\) left out: x — gone/);

  const input = find<HTMLInputElement>('#vpFile');
  const choose = (text: string): Promise<void> => {
    const chosen = new DataTransfer();
    chosen.items.add(new File([text], 'a.pack.json'));
    input.files = chosen.files;
    return on._vpImportFile(input);
  };
  await choose('{');
  expect([toast(), input.value]).toEqual(['Not a pack file', '']);
  answers['/api/verticals/install-json'] = { ok: true, pack: 'sales_', label: 'Sales', created: [], extended: [], dropped: [] };
  await choose('{}');
  expect(document.querySelector('#toasts > :last-child')?.textContent).toMatch(/Installed Sales\s+nothing new/);
});

test('a field with another name in its place is renamed once the user says so; other capitals change nothing', async () => {
  types['ferries'] = { type: 'ferries', label: 'Ferries', fields: ['name', 'harbour', 'price'], fieldTypes: {} };
  await on._etEditType('ferries');
  on._ceColFilters['ferries'] = { harbour: 'Bergen' };
  type('etFields', 'name, home port, Price');
  const save = on._etSave();
  await expect.poll(() => document.querySelector('#confirmTitle')?.textContent).toBe('Is “home port” the new name of “harbour”?');
  find('#confirmOkBtn').click();
  await save;
  expect(saved()).toMatchObject({ fields: ['name', 'home port', 'price'], renamed: { harbour: 'home port' } });
  expect(on._ceColFilters['ferries']).toEqual({ 'home port': 'Bergen' });
});

test('where one field was removed beside one that was renamed, the user says which of them has the new name', async () => {
  types['ferries'] = { type: 'ferries', label: 'Ferries', fields: ['name', 'harbour', 'state', 'price'], fieldTypes: {} };
  await on._etEditType('ferries');
  type('etFields', 'name, condition, price');
  const save = on._etSave();
  const question = (): string | null | undefined => document.querySelector('#confirmTitle')?.textContent;
  await expect.poll(question).toBe('Is “condition” the new name of “harbour”?');
  find<HTMLDialogElement>('#confirmModal').close();
  await expect.poll(question).toBe('Is “condition” the new name of “state”?');
  find('#confirmOkBtn').click();
  await save;
  expect(saved()).toMatchObject({ fields: ['name', 'condition', 'price'], renamed: { state: 'condition' } });
});

test('the list that shows counts its records by the type’s new name', async () => {
  types['trams'] = { type: 'trams', label: 'Trams', fields: ['name', 'price'], fieldTypes: {} };
  answers['POST /api/entity-types'] = (sent: TypeRequest) => ({ ok: true, typeDef: Object.assign(types['trams']!, sent) });
  await on._loadCustomEntityNav();
  await on.goPanel('custom:trams');
  const shown = (): string => find('#panel-custom\\:trams').textContent;
  await expect.poll(shown).toContain('4 Trams');
  await on._etEditType('trams');
  type('etLabel', 'Buses');
  await on._etSave();
  expect(shown()).toContain('4 Buses');
});
