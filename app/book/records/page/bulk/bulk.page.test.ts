import { strFromU8, unzipSync } from 'fflate';
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { followDownloads } from '#core/page/download.ts';
import { on } from '#core/page/handlers.ts';
import type { Served } from '#core/page/testing.ts';
import { cellText } from '../../shared/cell-value.ts';
import { fieldDefinitions } from '../fields/registered.ts';
import { find, openLists } from '../testing.ts';

let served: Served;
const sent = (path: string): unknown[] => served.asked.filter((asked) => asked.path === path && asked.body).map(({ body }) => body);
const toast = (): string => [...document.querySelectorAll('.toast')].at(-1)?.textContent.replace(/\s+/g, ' ').trim() ?? '';
const choices = (): string[] => [...document.querySelectorAll('.pick > :first-child')].map((choice) => choice.textContent);
const choose = (label: string): void =>
  [...document.querySelectorAll<HTMLElement>('.pick')].find((pick) => pick.firstElementChild?.textContent === label)?.click();

beforeAll(async () => (served = await openLists()));
beforeEach(() => {
  served.asked.length = 0;
  on._etClearSelection('company');
  for (const id of ['c1', 'c2', 'c3']) on._etRowCheck('company', id, true);
});

test('one field is set on all ticked records; those that can be written are offered, hidden ones last', async () => {
  served.answers['/api/entity/company/bulk-update'] = {
    ok: true,
    total: 3,
    succeeded: 2,
    failed: 1,
    results: [{ ok: true }, { ok: false, error: 'This record was not found.' }, { ok: true }],
  };
  served.answers['/api/entity/company/c1'] = {
    ok: true,
    record: { id: 'c1', companyName: 'Harlow', companyCity: 'Astoria', companyZip: '97103' },
  };
  await on._getColumnConfig('company');
  served.asked.length = 0;
  await on.openBulkUpdate('company');
  expect(served.asked.filter(({ path }) => path === '/api/entity-columns')).toHaveLength(1);
  const field = find<HTMLSelectElement>('#bulkFieldSelect');
  expect([...field.options].map(({ text }) => text)).toEqual([
    '— Select a field —',
    'companyCity (companyCity)',
    'companyName (companyName)',
    'companyRevenue (companyRevenue)',
    'seenAt (seenAt)',
    'companyZip (companyZip) — hidden',
  ]);
  field.value = 'companyZip';
  on._bulkPreview();
  expect(find('#bulkPreview').textContent).toContain('97103 → ∅');
  // What stands there now reads as it does in the list.
  field.value = 'companyRevenue';
  on._bulkPreview();
  expect(find('#bulkPreview').textContent).toContain('$1,680,000 → ∅');
  field.value = 'companyCity';
  find<HTMLInputElement>('#bulkValueInput').value = 'Salem';
  on._bulkPreview();
  expect(find('#bulkPreview').textContent).toContain('Astoria → Salem');
  await on.applyBulkUpdate();
  expect(sent('/api/entity/company/bulk-update')).toEqual([{ ids: ['c1', 'c2', 'c3'], field: 'companyCity', mode: 'set', value: 'Salem' }]);
  expect(toast()).toContain('Updated 2 / 3 1 failed');
  [...document.querySelectorAll<HTMLElement>('.toast')].at(-1)?.querySelector<HTMLElement>('.acts button')?.click();
  const failed = find<HTMLDialogElement>('#failedRecords');
  expect([...failed.querySelectorAll('.li')].map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim())).toEqual([
    expect.stringMatching(/\S This record was not found\.$/),
  ]);
  failed.close();
});

test('a field that was changed on many records by mistake gets back what each of them held', async () => {
  const updates = '/api/entity/company/bulk-update';
  const results = ['Astoria', 'Boise', 'Astoria'].map((was) => ({ ok: true, was }));
  served.answers[updates] = { ok: true, total: 3, succeeded: 3, failed: 0, results };
  await on.openBulkUpdate('company');
  find<HTMLSelectElement>('#bulkFieldSelect').value = 'companyCity';
  find<HTMLInputElement>('#bulkValueInput').value = 'Salem';
  await on.applyBulkUpdate();
  served.asked.length = 0;
  [...document.querySelectorAll<HTMLElement>('.toast')].at(-1)?.querySelector<HTMLElement>('.acts button')?.click();
  const change = { field: 'companyCity', mode: 'set' };
  await expect
    .poll(() => sent(updates))
    .toEqual([
      { ids: ['c1', 'c3'], ...change, value: 'Astoria' },
      { ids: ['c2'], ...change, value: 'Boise' },
    ]);
});

test('a status can be given to a list on which nobody has one yet', async () => {
  const columns = served.answers['/api/entity-columns'] as object;
  served.answers['/api/entity-columns'] = { ...columns, bulkFields: ['companyName', 'status'] };
  await on.openBulkUpdate('company');
  expect([...find<HTMLSelectElement>('#bulkFieldSelect').options].map(({ text }) => text).slice(1)).toEqual([
    'companyName (companyName)',
    'Status (status) — hidden',
  ]);
  served.answers['/api/entity-columns'] = columns;
  find<HTMLDialogElement>('#bulkUpdateModal').close();
});

test('a value from a list is chosen, never taken for its first: deals would go back to where they began', async () => {
  const columns = served.answers['/api/entity-columns'] as object;
  served.answers['/api/entity-columns'] = { ...columns, bulkFields: ['status'] };
  fieldDefinitions['company:status'] = { input: 'select', options: ['New', 'Old'] };
  await on.openBulkUpdate('company');
  find<HTMLSelectElement>('#bulkFieldSelect').value = 'status';
  on._bulkPreview();
  await on.applyBulkUpdate();
  expect([find('#bulkUpdateError').textContent, sent('/api/entity/company/bulk-update')]).toEqual(['✗ Choose a value first.', []]);
  served.answers['/api/entity-columns'] = columns;
  find<HTMLDialogElement>('#bulkUpdateModal').close();
});

test('thousands are written as in the bar above the list', async () => {
  for (let n = 4; n <= 1200; n += 1) on._etRowCheck('company', `c${n}`, true);
  await on.openBulkUpdate('company');
  expect(find('#bulkUpdateSubtitle').textContent).toBe('1,200 companies selected');
  expect(find('#bulkUpdateApplyBtn').textContent).toContain('1,200');
  find<HTMLDialogElement>('#bulkUpdateModal').close();
});

test('records go to a list, the one that they are gathered for first; one that fails stops none', async () => {
  served.answers['/api/entity-types'] = { ok: true, types: { lists: { type: 'lists', label: 'Lists' } } };
  served.answers['/api/lists/all'] = {
    ok: true,
    lists: [
      { type: 'lists', id: 'l1', name: 'Spring' },
      { type: 'lists', id: 'l2', name: 'Trade fair' },
    ],
  };
  served.answers['/api/entity/lists'] = ({ toId }: { toId: string }) => (toId === 'c2' ? { ok: false, error: 'gone' } : { ok: true });
  on._zvAddToListTarget = { id: 'l2', name: 'Trade fair' };
  await on._etAddSelectedToList('company');
  expect(choices()).toEqual(['➕ New list…', 'Trade fair', 'Spring']);
  choose('Trade fair');
  await expect.poll(toast).toContain('Added 2 to Trade fair');
  expect(sent('/api/entity/lists')).toMatchObject([{ action: 'link', fromId: 'l2', toId: 'c1' }, { toId: 'c2' }, { toId: 'c3' }]);
  expect([on._zvAddToListTarget, on._getSelectionForType('company').ids]).toEqual([null, []]);
});

test('tags are added as typed and taken off by a press', async () => {
  served.answers['/api/tags/bulk'] = { ok: true, updated: 1 };
  await on._etOpenTags('company');
  await on._tagApply();
  expect(toast()).toContain('Nothing to do');
  const input = find<HTMLInputElement>('#tagAddInput');
  input.value = 'vip, VIP';
  const chip = Object.assign(document.createElement('button'), { textContent: 'Vip' });
  chip.dataset['tag'] = 'Vip';
  on._tagSuggest(chip);
  on._tagRmToggle(chip);
  expect([input.value, chip.classList.contains('leaves')]).toEqual(['vip, VIP', true]);
  await on._tagApply();
  expect(sent('/api/tags/bulk')).toEqual([{ type: 'company', ids: ['c1', 'c2', 'c3'], add: ['vip', 'VIP'], remove: ['vip'] }]);
  expect(toast()).toContain('1 record updated · +vip, VIP · −vip');
});

test('an export is offered to every place that the settings know', async () => {
  await on._etExportPick('company');
  expect([choices().length, find('dialog').textContent]).toEqual([3, expect.stringContaining('Add a sync folder or Firebase')]);
  find<HTMLDialogElement>('dialog').close();
  await expect.poll(() => document.querySelector('dialog')).toBeNull();
  served.answers['/api/config'] = { exportFolder: '/backups', exportFirebaseUrl: ' ' };
  await on._etExportPick('company');
  expect([choices(), find('dialog').textContent.includes('Add a sync folder')]).toEqual([
    expect.arrayContaining(['Save to folder — Excel']),
    false,
  ]);
  expect(choices()).toHaveLength(6);
  find<HTMLDialogElement>('dialog').close();
});

test('the whole database is written as a workbook, with what was done and said; who exports hears of a text that no cell holds', async () => {
  const before = { ...served.answers };
  const text = 'Müller & Söhne\n'.repeat(3000);
  served.answers['/api/entity-columns'] = { ok: true, columns: [], availableFields: ['text'] };
  served.answers['/api/grid/rows'] = () => ({ ok: true, fields: ['text'], rows: [[`${served.asked.at(-1)!.query.get('type')}-1`, text]] });
  let file: Blob | undefined;
  followDownloads((_, handed) => (file = handed));
  const exported = on._exportAllDatabase('xlsx', 'download');
  expect(toast()).toContain('Exporting…');
  await exported;
  followDownloads(() => {});
  Object.assign(served.answers, before);
  const parts = unzipSync(new Uint8Array(await file!.arrayBuffer()));
  const sheets = Object.entries(parts).flatMap(([path, bytes]) => (path.includes('sheet') ? strFromU8(bytes) : []));
  expect(sheets.map((sheet) => />(\w+)-1</.exec(sheet)?.[1])).toEqual(expect.arrayContaining(['company', 'contact', 'activity', 'note']));
  expect(toast()).toMatch(/^Long texts are cut short In Companies, .*Notes: a cell/);
});

test('the whole database comes with all of its columns, however many an import brought', async () => {
  const columns = Array.from({ length: 350 }, (_, at) => `Original source drill-down ${at}`);
  const before = { ...served.answers };
  served.answers['/api/entity-columns'] = { ok: true, columns: [], availableFields: columns };
  served.answers['/api/grid/rows'] = () => {
    const asked = served.asked.at(-1)!.query;
    const fields = JSON.parse(asked.get('fields')!) as string[];
    if (String(asked).length > 8000) return { ok: false, error: 'This request can’t be read.' };
    const ids = asked.get('type') !== 'company' ? [] : fields.includes(columns[0]!) ? ['c1', 'c2'] : ['c3', 'c1'];
    return { ok: true, fields, rows: ids.map((id) => [id, ...fields.map((field) => `${id} ${field}`)]) };
  };
  const { readDatabase } = await import('./database-sheets.ts');
  const [sheet, ...others] = await readDatabase();
  Object.assign(served.answers, before);
  expect([sheet?.headings, others]).toEqual([['id', ...columns], []]);
  // The second was deleted while the list was read.
  expect(sheet?.rows).toEqual([
    ['c1', ...columns.map((name) => `c1 ${name}`)],
    ['c2', ...columns.map((name, at) => (at < 100 ? `c2 ${name}` : null))],
  ]);
});

test('a product’s list of metrics leaves the app line by line, as it is read again', async () => {
  const before = { ...served.answers };
  const lines = ['## Size', 'Seats, named'];
  const isProduct = (): boolean => served.asked.at(-1)!.query.get('type') === 'product';
  served.answers['/api/entity-columns'] = { ok: true, columns: [], availableFields: ['pricingMetrics'] };
  served.answers['/api/grid/rows'] = () => ({ ok: true, fields: ['pricingMetrics'], rows: isProduct() ? [['p1', lines]] : [] });
  const { readDatabase } = await import('./database-sheets.ts');
  const [sheet] = await readDatabase();
  Object.assign(served.answers, before);
  expect(cellText(sheet?.rows[0]?.[1])).toBe('## Size\nSeats, named');
});

test('a list shows what is related to a record by links, by its fields and by a shared account, until the chip is pressed', async () => {
  served.answers['/api/entity-links/p1'] = {
    ok: true,
    links: [
      { id: 'c1', entityType: 'company' },
      { id: 'x', entityType: 'contact' },
      { id: 'c2', entityType: '' },
    ],
  };
  served.answers['/api/entity-related-ids'] = { ok: true, ids: ['c3', ''] };
  await on._etApplyRelFilter('company', { id: 'p1', type: 'partner', label: 'Ostrander Meats', group: 'Partners' });
  const ids = (): (string | undefined)[] =>
    [...document.querySelectorAll<HTMLElement>('.body-row')].map(({ dataset }) => dataset['id']).sort();
  expect([ids(), find('#et-relchip-company').textContent.trim()]).toEqual([['c1', 'c2', 'c3', 'c4'], 'Related to: Ostrander Meats']);
  served.answers['/api/entity-links/p2'] = { ok: true, links: [] };
  served.answers['/api/entity-related-ids'] = { ok: false, error: 'no' };
  await on._etApplyRelFilter('company', { id: 'p2', type: 'partner', label: 'Nobody', group: '' });
  expect([ids(), find('.list-count').textContent, toast()]).toEqual([
    [],
    '0 companies',
    expect.stringContaining('No companies are linked to "Nobody"'),
  ]);
  find('#et-relchip-company button').click();
  await expect.poll(() => ids().length).toBe(4);
});
