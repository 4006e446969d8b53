import { beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { tableName, type AnyRecord } from '#core/shared/records.ts';
import { SECTION_REGISTRY, type CardContext } from '#core/page/sections.ts';
import { panel, showPanel } from '#core/page/panels.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import { zoneWord } from '#day/calendar/shared/event-time.ts';
import type { LinkEntry } from '../../shared/link-routes.ts';
import { fields } from '../../shared/type-definition.ts';
import { editCell } from '../editing/cell-edit.ts';
import { find, openLists } from '../testing.ts';
import { _edtDefByType } from '../types.ts';
import { pointRefs } from './ref-field.ts';
import { withCards } from './relationship-cards.ts';

const boat = {
  type: 'boat',
  label: 'Boats',
  labelSingular: 'Boat',
  fields: ['name', 'berth', 'time', 'skipper'],
  fieldTypes: { skipper: 'ref:contact' },
  capabilities: ['event'],
  relatedCards: [{ id: 'rc-1', label: 'Owners', targetType: 'contact' }],
};
const listing = { type: 'on_market', label: 'Listings', labelSingular: 'Listing', fields: ['name', 'listPrice', 'buyerFits'] };
const pump = {
  type: 'pump',
  label: 'Pumps',
  labelSingular: 'Pump',
  fields: ['Name', 'Serial No.', 'litres'],
  fieldTypes: { litres: 'number' },
};
const lot = { type: 'lot', label: 'Lots', labelSingular: 'Lot', fields: ['name', 'address'], isPlace: true };
const crane = { type: 'crane', label: 'Cranes', labelSingular: 'Crane', fields: ['name', 'Stan'], fieldTypes: { Stan: 'pill' } };
const partner = { type: 'partner', label: 'Partners', labelSingular: 'Partner', fields: ['name'] };
/** A pack's: its company is whose it is, and who signed it is not. */
const contract = {
  type: 'contract',
  label: 'Contracts',
  labelSingular: 'Contract',
  vertical: 'sales',
  fields: ['name', 'company', 'signedBy'],
  fieldTypes: { company: 'ref:company', signedBy: 'ref:contact' },
};
const alma: AnyRecord = { id: 'b1', name: 'Alma', berth: 'A 4', time: '7:00 PM ET' };
const links = [
  { id: 'c1', entityId: 'c1', entityType: 'contact', name: 'Dana Castell', record: { id: 'c1', company: 'Marsvik' } },
  { id: 'o1', entityId: 'o1', entityType: 'opportunity', name: 'Refit', record: { id: 'o1' } },
];
const opened: unknown[] = [];
const page: { state: unknown } = { state: null };
Object.defineProperty(window, '_entityDetailState', { get: () => page.state });
expose({
  _openEntityPage: (type: string, id: string, record?: AnyRecord) => (opened.push([type, id]), void open(record)),
  _entityDetailRefresh() {},
  _zvLayoutScope: (scope?: string) => (scope === 'room' ? scope : ''),
  loadEntityLayout: (): LayoutEntry[] => [
    { type: 'notes', enabled: true },
    { type: 'rc-gone', enabled: true },
  ],
});
const { answers, asked } = await openLists({
  '/api/entity-types': { ok: true, types: { boat, partner, pump, contract, lot, crane, on_market: listing } },
  '/api/entity/pre-check': { ok: true, duplicates: [] },
  'POST /api/entity/boat': ({ record }: { record: AnyRecord }) => ({
    ok: true,
    id: record?.id ?? 'b9',
    record: { ...record, id: record?.id ?? 'b9' },
  }),
  '/api/entity-links/b1': { ok: true, links },
});
panel({ key: 'record', label: 'Record', icon: 'card', open() {} });

/** Puts a record's page on screen, as the record page does. */
async function open(record: AnyRecord = alma): Promise<void> {
  page.state = { type: 'boat', id: record.id, record };
  await showPanel('record');
}
const sent = (path: string): unknown => asked.findLast((one) => one.path === path && one.body)?.body;
const toast = (): string | null | undefined => document.querySelector('#toasts > :last-child .toast-title')?.textContent;
const type = (id: string, text: string): void => void (find<HTMLInputElement>(`#${id}`).value = text);

beforeEach(async () => {
  document.querySelector('dialog')?.close();
  asked.length = 0;
  await on.goPanel('custom:boat');
});

test('a field list has each field once, the name before all others', () => {
  const cases = [
    [
      ['Name', 'name', 'Email'],
      ['Name', 'Email'],
    ],
    [
      ['email', ' Name '],
      ['Name', 'email'],
    ],
    [[], ['name']],
    ['nothing', ['name']],
  ] as const;
  for (const [given, expected] of cases) expect(fields(given)).toEqual(expected);
});

test('a home is called by its address where it gets no other name', async () => {
  answers['POST /api/entity/lot'] = { ok: true, id: 'l1', record: { id: 'l1' } };
  await on._etNewRecord('lot');
  type('cef_address', '12 Elm Street');
  await on._customEntitySave();
  expect(sent('/api/entity/lot')).toMatchObject({ record: { name: '12 Elm Street' } });
});

test('a new record needs a name, and is not stored beside one that it repeats before the user says so', async () => {
  await on._etNewRecord('boat');
  await on._customEntitySave();
  expect([toast(), asked.some(({ path }) => path === '/api/entity/pre-check')]).toEqual(['Name is required', false]);

  // A day that nobody declared is picked all the same.
  expect(find<HTMLInputElement>('#cef_date').type).toBe('date');
  type('cef_name', ' Birch Lane ');
  type('cef_time_t', '19:00');
  find('#cef_berth').remove();
  answers['/api/entity/pre-check'] = {
    ok: true,
    duplicates: [{ name: 'birch lane', score: 92, record: { id: 'b-2', name: 'Birch Lane' } }],
  };
  await on._customEntitySave();
  await on._customEntitySave();
  expect(document.querySelectorAll('#_ceSaveDupWarn')).toHaveLength(1);
  expect(find('#_ceSaveDupWarn').textContent).toContain('Possible duplicates: Birch Lane (92%)');
  expect(sent('/api/entity/boat')).toBeUndefined();
  await on._customEntitySaveForce();
  expect([sent('/api/entity/boat'), toast()]).toMatchObject([
    { record: { name: 'Birch Lane', time: `7:00 PM ${zoneWord()}`.trim(), skipper: '' } },
    'Saved',
  ]);
  await vi.waitFor(() => expect(document.querySelector('#customEntityModal') === null).toBe(true));
});

test('a type whose fields somebody typed with capitals takes new records, too', async () => {
  answers['/api/entity/pre-check'] = { ok: true, duplicates: [] };
  answers['POST /api/entity/pump'] = ({ record }: { record: AnyRecord }) => ({ ok: true, id: 'p1', record: { ...record, id: 'p1' } });
  await on._etNewRecord('pump');
  type('cef_Name', 'Pump 7');
  type('cef_litres', '70,25');
  const notices = (): number => document.querySelectorAll('#toasts > *').length;
  const before = notices();
  // Many press twice.
  await Promise.all([on._customEntitySave(), on._customEntitySave()]);
  expect(sent('/api/entity/pump')).toMatchObject({ record: { name: 'Pump 7', litres: '70,25' } });
  expect(notices() - before).toBe(1);
});

test('an import is set to its records before its page has read all that it shows, when a quick user may be at work in it', async () => {
  const steps: string[] = [];
  expose({ _uploadBegin: (into: string) => void steps.push(`begins with ${into}`) });
  const shown = vi.spyOn(on, 'goPanel').mockImplementation(async (key) => steps.push(`${key} is there`) > 0);
  await on._etImportInto('boat');
  expect(steps).toEqual(['begins with boat', 'upload is there']);
  shown.mockRestore();
});

test('nobody is asked for what the app counts itself', async () => {
  await on._etNewRecord('on_market');
  expect([...document.querySelectorAll('[id^=cef_]')].map(({ id }) => id)).toEqual(['cef_name', 'cef_listPrice']);
});

test('a company that is on file becomes the partner, rather than a second record of its name', async () => {
  const known = { id: 'Comp-1', name: 'corvane', score: 100, record: { id: 'Comp-1', companyName: 'Corvane' } };
  answers['/api/entity/pre-check'] = ({ entityType }: { entityType: string }) => ({
    ok: true,
    duplicates: entityType === 'company' ? [known] : [],
  });
  const converted: unknown[] = [];
  expose({ convertToPartner: async (...given: unknown[]) => converted.push(given) > 1 });
  await on._etNewRecord('partner');
  type('cef_name', 'Corvane');
  await on._customEntitySave();
  expect(find('#_ceSaveDupWarn').textContent).toContain('Corvane is on file as a company.');
  expect(sent('/api/entity/partner')).toBeUndefined();
  // Who thinks better of it finds what they typed.
  for (const isOpen of [true, false]) {
    await on._customEntityToPartner('Comp-1', 'Corvane');
    await vi.waitFor(() => expect(document.querySelector('#customEntityModal') !== null).toBe(isOpen));
  }
  expect(converted).toHaveLength(2);
});

test('a field that names another record points at that one, also when it is saved before any was offered; a name that none or two have stays a text, and the notice says so', async () => {
  const [dana, ...ivans] = [
    { id: 'c1', name: 'Dana Castell' },
    { id: 'c2', name: 'Ivan Koch' },
    { id: 'c3', name: 'Ivan Koch' },
  ].map((one) => ({ ...one, type: 'contact' }));
  answers['/api/ref-search'] = { ok: true, results: [dana, ...ivans] };
  answers['/api/entity/ref-set'] = () => {
    // The record is stored already, and the form still stands.
    void on._customEntitySaveForce();
    return { ok: true, record: alma };
  };
  answers['/api/entity/pre-check'] = { ok: true, duplicates: [] };
  for (const [skipper, told, pointed] of [
    ['Dana Cas', '“Dana Cas” is not linked: no record has this name.'],
    ['Ivan Koch', '“Ivan Koch” is not linked: several records have this name.'],
    ['Dana Castell', undefined, { entityType: 'boat', entityId: 'b9', key: 'skipper', refType: 'contact', refId: 'c1' }],
  ] as const) {
    await on._etNewRecord('boat');
    type('cef_name', 'Tern');
    type('cef_skipper', skipper);
    if (!pointed) {
      await on._ceFindRef('skipper', 'ref:contact', skipper);
      await vi.waitFor(() => expect(document.querySelectorAll('#cefl_skipper option')).toHaveLength(3));
    }
    await on._customEntitySave();
    expect(sent('/api/entity/ref-set')).toEqual(pointed);
    await vi.waitFor(() => expect(document.querySelector('#customEntityModal') === null).toBe(true));
    expect([...document.querySelectorAll('.toast')].at(-1)?.querySelector('.toast-msg')?.textContent).toBe(told);
  }
  expect(asked.filter(({ path, body }) => path === '/api/entity/boat' && body)).toHaveLength(3);
});

test('of two deals of one name, that of the customer whom the record names is meant', async () => {
  const deals = ['Marsvik', 'Corvane'].map((sub, at) => ({ type: 'opportunity', id: `d${at}`, name: 'Renewal', sub }));
  answers['/api/ref-search'] = { ok: true, results: [{ type: 'company', id: 'co', name: 'Corvane' }, ...deals] };
  const kinds = { customer: 'ref:company', deal: 'ref:opportunity' };
  const pointed = async (customer: string): Promise<string[]> =>
    pointRefs(tableName('rental'), { id: 'r1', customer, deal: 'Renewal' }, kinds);
  answers['/api/entity/ref-set'] = { ok: true, record: { id: 'r1' } };
  expect(await pointed('Corvane')).toEqual([]);
  expect(sent('/api/entity/ref-set')).toMatchObject({ key: 'deal', refId: 'd1' });
  expect(await pointed('')).toEqual(['“Renewal” is not linked: several records have this name.']);
});

test('the form of a new record tells in life mode who will see it; that of a stored one is silent', async () => {
  const mode = vi.spyOn(on, '_zvUiMode').mockReturnValue('life');
  const told = (): string | undefined => document.querySelector('#customEntityModal .hint')?.textContent ?? undefined;
  await open();
  await on._customEntityModalOpen(alma);
  expect(told()).toBeUndefined();
  on._customEntityModalClose();
  await on._customEntityModalOpen();
  expect(told()).toBe('You are in Life: only you will see it');
  on._customEntityModalClose();
  mode.mockRestore();
});

test('the open record is changed without a check for repeats; a refusal keeps the form', async () => {
  await open();
  expect([on._customEntityType, on._customEntityEditId, on._customEntityCurrentRecord]).toEqual(['boat', 'b1', alma]);
  await on._customEntityModalOpen(alma);
  expect([find<HTMLInputElement>('#cef_time_t').value, find<HTMLInputElement>('#cef_berth').value]).toEqual(['19:00', 'A 4']);
  type('cef_name', '');
  const answer = answers['POST /api/entity/boat'];
  answers['POST /api/entity/boat'] = { ok: false, error: '' };
  await on._customEntitySave();
  expect([toast(), document.querySelector('#customEntityModal')]).toEqual(['Save failed: unknown', expect.anything()]);
  answers['POST /api/entity/boat'] = answer;
  await on._customEntitySave();
  expect(opened.at(-1)).toMatchObject(['boat', 'b1']);
  // A colleague may have changed its berth meanwhile.
  expect(sent('/api/entity/boat')).toHaveProperty('record', { id: 'b1', name: '' });
  expect(sent('/api/entity/pre-check')).toBeUndefined();
});

test('a type’s relationship cards are on its records’ pages, each with the linked records of its type', async () => {
  await open();
  expect(await on.loadEntityLayout('boat')).toMatchObject([{ type: 'notes' }, { type: 'rc-1', enabled: true }]);
  const card = SECTION_REGISTRY['rc-1']!;
  const context = { type: 'boat', id: 'b1', record: alma, ...(await card.loadEntity?.({ id: 'b1' } as CardContext)) } as CardContext;
  document.body.insertAdjacentHTML('beforeend', `<div id="card">${String(card.renderEntity?.(context))}</div>`);
  expect([card.label, card.count?.(context), find('#ceCustomList_rc-1').textContent.replace(/\s+/g, ' ').trim()]).toEqual([
    'Owners',
    1,
    'Dana Castell Marsvik',
  ]);
  expect(String(card.renderEntity?.({ type: 'boat', id: 'b1', record: alma } as unknown as CardContext))).toContain(
    'Owners could not be read.',
  );

  const results = find('#ceDrillResults_contact');
  answers['/api/entity-search'] = {
    ok: true,
    results: [
      { id: 'c2', entityType: 'contact', name: 'Tomas', sub: 'Plant' },
      { id: 'x', entityType: 'company', name: 'Other', sub: '' },
    ],
  };
  await on._ceDrillSearchInput('contact', 'to');
  await vi.waitFor(() => expect(results.textContent.trim()).toBe('Tomas — Plant'));
  await on._ceDrillSearchInput('contact', 't');
  expect([results.hidden, results.textContent]).toEqual([true, '']);
  await on._ceDrillLinkSelect('contact', 'c2');
  expect([sent('/api/entity/boat'), toast()]).toEqual([{ action: 'link', fromId: 'b1', toId: 'c2' }, 'Linked']);
  answers['/api/grid/rows'] = { ok: true, fields: [], rows: [] };
  await on._ceCustomCardLink('job');
  expect(toast()).toBe('No job records exist yet.');

  boat.relatedCards = [{ id: 'rc-1', label: 'Owners', targetType: 'partner' }];
  Object.assign(_edtDefByType, { boat });
  await on.loadEntityLayout('boat');
  expect(SECTION_REGISTRY['rc-1']?.tables).toContain('partner');
});

test('a relationship card that was removed comes back by Undo; one that could not be removed says so', async () => {
  await open();
  const before = structuredClone(boat.relatedCards);
  const path = '/api/entity-types/boat/fields';
  answers[path] = { ok: false, error: 'The disk is full.' };
  await on._ceRemoveCustomCard('rc-1');
  expect([toast(), _edtDefByType['boat']?.relatedCards]).toEqual(['The cards were not saved', before]);
  answers[path] = { ok: true };
  await on._ceRemoveCustomCard('rc-1');
  expect([toast(), sent(path)]).toEqual(['Owners removed', { relatedCards: [] }]);
  document.querySelector<HTMLElement>('#toasts > :last-child .acts button')?.click();
  await vi.waitFor(() => expect(_edtDefByType['boat']?.relatedCards).toEqual(before));
  expect(sent(path)).toEqual({ relatedCards: before });
});

test('a record of the user’s own types is made where one to link is searched for', async () => {
  await open();
  on._customEntityLinkOpen();
  answers['/api/entity-search'] = { ok: true, results: [] };
  answers['POST /api/entity/crane'] = { ok: true, id: 'k1', record: { id: 'k1' } };
  on._customEntityLinkSearchInput(' LTM 1050 ');
  const lines = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('#customEntityLinkResults .new > button')];
  await vi.waitFor(() => expect(lines().map(({ textContent }) => textContent.trim())).toContain('+ New Crane: LTM 1050'));
  // What a line of work brings is filled by the app, and Enter only takes what was found.
  expect(lines().some(({ textContent }) => textContent.includes('Contract'))).toBe(false);
  find('#customEntityLinkInput').dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  expect(sent('/api/entity/crane')).toBeUndefined();
  const line = lines().find(({ textContent }) => textContent.includes('Crane'))!;
  line.click();
  line.click();
  await vi.waitFor(() => expect(sent('/api/entity/boat')).toEqual({ action: 'link', fromId: 'b1', toId: 'k1' }));
  expect(asked.filter(({ path }) => path === '/api/entity/crane').map(({ body }) => body)).toEqual([{ record: { name: 'LTM 1050' } }]);
  await vi.waitFor(() => expect(document.querySelector('#customEntityLinkSearch')?.checkVisibility()).not.toBe(true));
});

test('a label field offers the labels in use, in the form and in a cell', async () => {
  await on.goPanel('custom:crane');
  const labels = ['Returned', 'Rented', null, 'Rented'];
  answers['/api/grid/rows'] = { ok: true, fields: ['Stan'], rows: labels.map((label, at) => [`k${at}`, label]) };
  const offered = (input: HTMLInputElement): string[] => [...(input.list?.querySelectorAll('option') ?? [])].map((one) => one.value);
  on._customEntityModalOpen();
  const typed = find<HTMLInputElement>('#cef_Stan');
  typed.focus();
  await vi.waitFor(() => expect(offered(typed)).toEqual(['Rented', 'Returned']));
  expect(find<HTMLInputElement>('#cef_name').onfocus).toBeNull();
  on._customEntityModalClose();

  const cell = document.body.appendChild(document.createElement('td'));
  editCell(cell, 'crane', 'k1', 'Stan');
  await vi.waitFor(() => expect(offered(cell.querySelector('input')!)).toEqual(['Rented', 'Returned']));
  on._cancelCellEdit();
  cell.remove();
});

test('records go into the one list that is ticked', async () => {
  await on._ceAddRecordsToSelected();
  expect(toast()).toBe('Pick one');
  on._entitySelection['boat'] = new Set(['b1']);
  on._entityRows['boat'] = [alma];
  await on._ceAddRecordsToSelected();
  expect(find('dialog').textContent).toContain('Add records to Alma');
  [...document.querySelectorAll<HTMLElement>('dialog [role=row]')].find(({ textContent }) => textContent.includes('Contacts'))?.click();
  expect(on._zvAddToListTarget).toEqual({ id: 'b1', name: 'Alma' });
});

test('a record’s page lists those of other types that are its own, once there is one', async () => {
  expect((await on.loadEntityLayout('contact')).map((entry) => entry.type)).toEqual(['notes', 'rc-of-boat']);
  expect((await on.loadEntityLayout('company')).map((entry) => entry.type)).toEqual(['notes', 'rc-of-contract']);
  // Whoever arranges the page asks for it by its scope; a shared view has none of them.
  expect((await on.loadEntityLayout('company', '\0')).map((entry) => entry.type)).toEqual(['notes', 'rc-of-contract']);
  expect((await on.loadEntityLayout('company', 'room')).map((entry) => entry.type)).toEqual(['notes']);
  const card = SECTION_REGISTRY['rc-of-boat']!;
  const drawn = (linkedRecords: LinkEntry[]): string => String(card.renderEntity?.({ linkedRecords } as unknown as CardContext));
  expect([card.label, drawn(links as LinkEntry[])]).toEqual(['Boats', '']);
  expect(drawn([{ id: 'b1', entityId: 'b1', entityType: 'boat', name: 'Alma', record: alma } as LinkEntry])).toContain('Alma');

  // Under its name stands what tells it from others, but not whose page this is.
  page.state = { type: 'contact', id: 'c1', record: { id: 'c1' } };
  await showPanel('record');
  const ofDana: AnyRecord = { ...alma, skipper: 'Dana Castell', skipperRef: 'contact:c1' };
  const row = drawn([{ id: 'b1', entityId: 'b1', entityType: 'boat', name: 'Alma', record: ofDana } as LinkEntry]);
  expect(row).toMatch(/A 4 · 7:00.PM/);
  expect(row).not.toContain('Dana');

  // Practices, races and the like stand in the order of their days.
  const onDay = (name: string, sailedOn: string): LinkEntry =>
    ({ id: name, entityId: name, entityType: 'boat', name, record: { id: name, sailedOn } }) as unknown as LinkEntry;
  Object.assign(_edtDefByType, { boat: { ...boat, fields: ['sailedOn'], fieldTypes: { sailedOn: 'date' } } });
  expect(drawn([onDay('Thu, Feb 4', '2027-02-04'), onDay('Thu, Jan 28', '2027-01-28')])).toMatch(/Jan 28.*Feb 4/s);
  Object.assign(_edtDefByType, { boat });

  answers['/api/grid/rows'] = { ok: true, fields: [], rows: [['b1', 'Alma']] };
  await on._ceCustomCardLink('boat');
  expect(find('dialog').textContent).toContain('Pick a record to link to this contact.');
});

test('cards that come by themselves stand under the columns of the page, each as wide as what is above it', () => {
  const page: LayoutEntry[] = [
    { type: 'notes', x: 1, y: 1, w: 5, h: 12 },
    { type: 'opportunities', x: 6, y: 1, w: 4, h: 11 },
    { type: 'documents', x: 10, y: 1, w: 3, h: 12 },
  ];
  const cards = ['boat', 'partner', 'contract'].map((targetType, at) => ({ id: `rc-n${at}`, label: targetType, targetType }));
  const placesOf = (layout: LayoutEntry[]): unknown[] => withCards('company', layout, cards).slice(layout.length);
  expect(placesOf(page)).toMatchObject([
    { x: 6, y: 12, w: 4 },
    { x: 1, y: 13, w: 5 },
    { x: 10, y: 13, w: 3 },
  ]);
  // A wide card below others leaves no columns to follow.
  for (const entry of placesOf([...page, { type: 'org_map', x: 1, y: 13, w: 12, h: 4 }])) expect(entry).not.toHaveProperty('x');
});
