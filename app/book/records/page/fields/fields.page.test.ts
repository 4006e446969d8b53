import { beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { _emptyColumnRegistry } from '../../shared/column-registry.ts';
import type { TypeDefinition } from '../../shared/type-definition.ts';
import { find, openLists } from '../testing.ts';

const boat: TypeDefinition = { type: 'boat', label: 'Boats', fields: ['name', 'email', 'berth'], hiddenFields: ['berth'] };
const { answers, asked } = await openLists({
  'GET /api/entity-types': () => ({ ok: true, types: { boat } }),
  'POST /api/entity-types/boat/fields': (sent: Partial<TypeDefinition>) => ({ ok: true, typeDef: Object.assign(boat, sent) }),
  'POST /api/custom-columns': (sent: object) => {
    Object.assign(answers['GET /api/custom-columns'] as object, sent);
    return { ok: true };
  },
});

const shown = (id: string): string[] => [...document.querySelectorAll(`#${id} .fact-row .grow`)].map(({ textContent }) => textContent);
const type = (id: string, text: string): void => void (find<HTMLInputElement>(`#${id}`).value = text);
const sent = (path: string): unknown => asked.findLast((one) => one.path === path && one.body)?.body;
const agree = (): void => find('#confirmOkBtn').click();

beforeEach(async () => {
  answers['GET /api/custom-columns'] = {
    ok: true,
    ..._emptyColumnRegistry(),
    customColumns: ['Shoe size', 'id'],
    companyColumns: ['Pager'],
    deletedCompanyColumns: ['Fax'],
    columns: ['Shoe size'],
  };
  await on.goPanel('entity-types');
  await on._etShowView('fields');
});

test('fields of built-in types go, come back and are stored when the user says so', async () => {
  expect([shown('fmContactList'), find('#fmCompanyDeletedWrap').hidden]).toEqual([['Shoe size'], true]);
  const removing = on.fmRemove('contact', 0);
  agree();
  await removing;
  expect([shown('fmContactList'), shown('fmContactDeletedList'), find('#fmShowDeletedBtn').textContent]).toEqual([
    [],
    ['Shoe size'],
    'Hide deleted',
  ]);
  type('fmContactNew', ' shoe Size ');
  on.fmAddField('contact');
  expect([shown('fmContactList'), shown('fmContactDeletedList')]).toEqual([['Shoe size'], []]);

  const refused = vi.spyOn(window, 'alert').mockReturnValue();
  type('fmContactNew', 'CARDID');
  on.fmAddField('contact');
  expect(refused).toHaveBeenCalledWith('"CARDID" is a system ID field and cannot be added as a custom field.');

  // Two fields called Website, one of them always empty, help nobody.
  type('fmContactNew', 'Website');
  on.fmAddField('contact');
  type('fmOpportunityNew', 'Close date');
  on.fmAddField('opportunity');
  expect([shown('fmContactList'), shown('fmOpportunityList')]).toEqual([['Shoe size'], []]);
  expect(document.querySelector('#toasts > :last-child .toast-title')?.textContent).toBe('"Close date" already exists on opportunity');

  // Whoever looks at another page first finds the work as it was.
  type('fmContactNew', 'Glove size');
  on.fmAddField('contact');
  await on.goPanel('companies');
  await on.goPanel('entity-types');
  expect([shown('fmContactList'), find('#fmUnsaved').hidden]).toEqual([['Shoe size', 'Glove size'], false]);
  const removingAgain = on.fmRemove('contact', 1);
  agree();
  await removingAgain;

  // Meanwhile an import brings a field, and another window removes one.
  Object.assign(answers['GET /api/custom-columns'] as object, {
    customColumns: ['Shoe size', 'id', 'Hat'],
    deletedCompanyColumns: ['Fax', 'Pager'],
    companyColumns: [],
  });
  const saving = on.fmSave();
  agree();
  await saving;
  expect(sent('/api/custom-columns')).toMatchObject({
    replace: true,
    customColumns: ['Shoe size', 'Hat'],
    deletedCustomColumns: ['Glove size'],
    companyColumns: [],
    deletedCompanyColumns: ['Fax', 'Pager'],
  });
  expect([[...on._hiddenMetaFields], on._globalCustomColumns, find('#fmSaveStatus').hidden, find('#fmUnsaved').hidden]).toEqual([
    ['Glove size', 'Fax', 'Pager'],
    ['Shoe size', 'Hat'],
    false,
    true,
  ]);
});

test('lists that could not be read can’t be saved over the stored ones', async () => {
  answers['GET /api/custom-columns'] = { ok: false, error: 'The store is busy.' };
  await on.loadFieldManager();
  expect(find('#fieldManager').textContent).toContain('The store is busy.');
  expect(document.querySelector('#fieldManager [onclick^=fmSave]')).toBeNull();
});

test('a type of the user’s own takes and loses a field at once, and keeps what it hides', async () => {
  type('fmCE_boat', 'Email');
  await on._fmCustomAdd('boat');
  expect(document.querySelector('#toasts > :last-child .toast-title')?.textContent).toBe('"Email" already exists on boat');
  type('fmCE_boat', 'harbour');
  await on._fmCustomAdd('boat');
  expect(sent('/api/entity-types/boat/fields')).toEqual({ fields: ['name', 'email', 'berth', 'harbour'], hiddenFields: ['berth'] });
  const removed = on._fmCustomRemove('boat', 0);
  agree();
  await removed;
  expect(shown('fmCustom')).toEqual(['Berth', 'Harbour']);
});
