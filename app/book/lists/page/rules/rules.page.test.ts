import { expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { choose, find, openCard, toast } from '../testing.ts';
import { bundleName } from './export.ts';

const matched = [{ id: 'c1', name: 'Marsvik', sub: 'Seafood', entityType: 'company' }];
const { answers, asked } = await openCard('list_rules', {
  '/api/list-evaluate': { ok: true, count: 1, matched },
  '/api/list-fields': { ok: true, fields: ['city', 'status'] },
  '/api/list-rules': { ok: true },
  '/api/list-sync': { ok: true, added: 0, total: 1 },
});
const status = (): string => find('#lrStatus_l1').textContent;
const sentRules = (): unknown =>
  asked
    .filter(({ path }) => path === '/api/list-rules')
    .map(({ body }) => (body as { rules: unknown }).rules)
    .at(-1);

test('rules are kept as they are typed, saved without their empty rows, and show what they match', async () => {
  expect([find('#lrF_l1_0').value, find('.card').textContent]).toEqual(['City', expect.stringContaining('Marsvik')]);
  on._lrAddRow('l1', 'list');
  find('#lrV_l1_0').value = 'Warrenton';
  on._lrSetOperator('l1', 'list');
  expect([find('#lrV_l1_0').value, document.querySelector('#lrF_l1_1')]).toEqual(['Warrenton', expect.anything()]);
  await on._lrSave('l1', 'list');
  expect([status(), sentRules()]).toEqual([
    '1 record match',
    { entityType: 'company', match: 'any', autoGrow: false, conditions: [{ field: 'city', op: 'eq', value: 'Warrenton' }] },
  ]);
  await vi.waitFor(() => expect(document.querySelectorAll('#lrFieldsDatalist_l1 option')).toHaveLength(2));
  expect(asked.filter(({ path }) => path === '/api/list-fields')).toHaveLength(1);
  find('#lrF_l1_0').value = 'Status';
  expect((await on._lrCollect('l1'))?.conditions).toMatchObject([{ field: 'status' }]);
  find('#lrF_l1_0').value = 'city';
  const saving = on._lrSave('l1', 'list');
  find('#lrV_l1_0').value = 'Warrenton Bay';
  await saving;
  expect(find('#lrV_l1_0').value).toBe('Warrenton Bay');

  answers['/api/list-rules'] = { ok: false, error: 'This list was not found.' };
  await on._lrSave('l1', 'list');
  expect(status()).toBe('This list was not found.');
  answers['/api/list-rules'] = { ok: true };
});

test('a list that its saved view fills asks for no rules', async () => {
  const { rules, ...list } = on._entityDetailState!.record;
  Object.assign(on._entityDetailState!, { record: { ...list, kind: 'rules', colFilters: {} } });
  await on._zvCardRefresh(['list_rules']);
  expect([document.querySelector('#lrF_l1_0'), find('.card').textContent]).toEqual([null, expect.stringContaining('saved view')]);
  Object.assign(on._entityDetailState!, { record: { ...list, rules } });
  await on._zvCardRefresh(['list_rules']);
});

test('rules that another window saves show where nobody is typing, and take nothing from who is', async () => {
  const { record } = on._entityDetailState!;
  delete on._lrState['l1'];
  const save = async (field: string): Promise<string> => {
    const rules = { entityType: 'company', conditions: [{ field, op: 'eq', value: 'x' }] };
    Object.assign(on._entityDetailState!, { record: { ...record, rules } });
    await on._zvCardRefresh(['list_rules']);
    return find('#lrF_l1_0').value;
  };
  expect(await save('companyRevenue')).toBe('Revenue');
  expect((await on._lrCollect('l1'))?.conditions).toMatchObject([{ field: 'companyRevenue' }]);
  find('#lrV_l1_0').value = 'y';
  expect(await save('zip')).toBe('Revenue');
  // Another page is opened, and then the list again.
  find('#lrV_l1_0').value = 'yz';
  find('#lrV_l1_0').dispatchEvent(new Event('input', { bubbles: true }));
  find('#lrBody_l1').remove();
  expect([await save('zip'), find('#lrV_l1_0').value, find('#lrStatus_l1').textContent]).toEqual(['Revenue', 'yz', 'Not saved yet']);
  Object.assign(on._entityDetailState!, { record });
});

test('a sync saves first and tells what changed, not what was looked at', async () => {
  await on._lrSync('l1', 'list');
  expect(toast()).toBe('Already up to date 1 record match these rules');
  answers['/api/list-sync'] = { ok: true, added: 3, total: 4 };
  await on._lrSync('l1', 'list');
  expect(toast()).toBe('3 added to the list 4 records match these rules');
});

test('a list leaves as a file, and another install takes it in', async () => {
  expect(bundleName('Q3 Targets (West)')).toBe('Q3_Targets_West_zovira-list.json');
  answers['/api/list-export'] = { ok: true, dataB64: '', count: 0 };
  await on._lrExportFile('l1', 'list', 'csv');
  expect(toast()).toContain('Nothing on this list yet');
  answers['/api/list-export'] = { ok: true, dataB64: btoa('a,b'), count: 2, filename: 'fair.csv', mime: 'text/csv' };
  await on._lrExportFile('l1', 'list', 'csv');
  expect(toast()).toBe('2 accounts exported fair.csv');

  const input = document.createElement('input');
  input.type = 'file';
  for (const [text, title] of [
    ['{', 'Not a valid list file'],
    ['null', 'Not a zovira list bundle'],
  ] as const) {
    choose(input, text, 'list.json');
    await on._lrImportFile(input);
    expect(toast()).toBe(title);
  }
  answers['/api/list-import'] = {
    ok: true,
    listId: 'l2',
    created: 1,
    matched: 0,
    failed: 1,
    items: [
      { name: 'Quill', outcome: 'created' },
      { name: 'Corvane', outcome: 'failed', error: 'no name' },
    ],
  };
  choose(input, '{"name":"Fair","accounts":[{}]}', 'list.json');
  await on._lrImportFile(input);
  expect(on._lrImportLogText).toBe('Fair: 1 new, 0 on file already, 1 failed\nQuill: new\nCorvane: failed (no name)');
});
