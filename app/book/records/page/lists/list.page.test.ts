import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import type { Served } from '#core/page/testing.ts';
import { cells, companies, find, openLists } from '../testing.ts';
import { editCell } from '../editing/cell-edit.ts';
import { loadList, refreshList } from './list.ts';

let served: Served;
beforeAll(async () => (served = await openLists()));
beforeEach(async () => {
  delete on._entitySort['company'];
  await on._clearNavFilters('company');
  on._etClearSelection('company');
});

const names = (): string[] => [...document.querySelectorAll('.body-row .strong')].map((name) => name.textContent);
const filter = (field: string): HTMLInputElement => find(`.et-col-filter[data-field=${field}]`);

test('a press on a heading sorts by its column, the next the other way; empty cells stand first, then last', async () => {
  const press = (): void => find('th[data-column=companyCity] .name').click();
  press();
  await expect.poll(() => cells(1)).toEqual(['', 'Astoria', 'Savannah', 'Trenton']);
  press();
  await expect.poll(() => cells(1)).toEqual(['Trenton', 'Savannah', 'Astoria', '']);
  expect(find('th[data-column=companyCity]').getAttribute('aria-sort')).toBe('descending');
  expect(JSON.parse(localStorage.getItem('zv_et_sort') ?? '')).toMatchObject({ company: { field: 'companyCity', dir: 'desc' } });
});

test('what is typed under a heading filters on Enter, and stays while the list is drawn anew', async () => {
  await userEvent.click(filter('companyName'));
  await userEvent.keyboard('co{Enter}');
  await expect.poll(names).toEqual(['Corvane Cold Logistics']);
  expect([document.activeElement === filter('companyName'), filter('companyName').value]).toEqual([true, 'co']);
  expect(find('.filters-on').textContent).toContain('1 filter');
  find('#companyClearFiltersBtn').click();
  await expect.poll(() => names().length).toBe(4);
  expect(filter('companyName').value).toBe('');
});

test('the keys of the whole app work in a filter, and whoever clears the ticks goes on in the rows', async () => {
  const heard = vi.fn<(press: KeyboardEvent) => void>();
  addEventListener('keydown', heard);
  await userEvent.click(filter('companyName'));
  await userEvent.keyboard('k');
  expect(heard).not.toHaveBeenCalled();
  await userEvent.keyboard('{Control>}j{/Control}');
  expect(heard.mock.lastCall?.[0].key).toBe('j');
  removeEventListener('keydown', heard);
  on._etCheckAll('company', true);
  const clear = [...document.querySelectorAll<HTMLElement>('.chosen button')].find((one) => one.textContent === 'Clear');
  clear?.focus();
  clear?.click();
  expect(document.activeElement?.role).toBe('grid');
});

test('the search above the list leaves the companies in which its words stand, until the filters are cleared', async () => {
  await userEvent.fill(find('#companySearch'), 'HAL');
  await expect.poll(names).toEqual(['Halden Pharma']);
  await userEvent.fill(find('#companySearch'), 'nobody');
  await expect.poll(names).toEqual([]);
  // The box tells of its change once more as it is left, and the list is drawn anew under the press.
  await userEvent.click(find('#companyList .first button'));
  await expect.poll(() => names().length).toBe(4);
  expect(find<HTMLInputElement>('#companySearch').value).toBe('');
});

test('whoever searches, filters or sorts far down a list sees the first of what they look for; a refresh leaves them where they are', async () => {
  const many = Array.from({ length: 600 }, (_, at) => [`n${at}`, `Firm ${at}`, at % 2 ? 'Astoria' : 'Savannah', at, null]);
  const answer = served.answers['/api/grid/rows'];
  onTestFinished(async () => {
    served.answers['/api/grid/rows'] = answer;
    await loadList('company');
  });
  served.answers['/api/grid/rows'] = { ok: true, fields: ['companyName', 'companyCity', 'companyRevenue', 'seenAt'], rows: many };
  await loadList('company');
  const sheet = find('#companyList .et');
  sheet.style.cssText = 'height: 300px; overflow: auto';
  const fromFarDown = async (change: () => unknown): Promise<void> => {
    sheet.scrollTop = 4000;
    await change();
  };
  await fromFarDown(() => refreshList('company'));
  await new Promise((done) => setTimeout(done, 300));
  expect(sheet.scrollTop).toBe(4000);
  const changes: (() => unknown)[] = [
    () => userEvent.fill(find('#companySearch'), 'firm'),
    () => on._entityRenderOpts['company']?.onColFilterChange?.('companyCity', { op: 'contains', val: 'Astoria' }),
    () => find('th[data-column=companyRevenue] .name').click(),
  ];
  for (const change of changes) {
    await fromFarDown(change);
    await expect.poll(() => sheet.scrollTop, { message: String(change) }).toBe(0);
  }
});

test('filters that another screen sets lead to all that they leave, whatever was searched for before', async () => {
  await userEvent.fill(find('#companySearch'), 'pharma hal');
  await expect.poll(names).toEqual(['Halden Pharma']);
  on._companyColFilters = { companyCity: { op: 'contains', val: 'astoria' } };
  await on.goPanel('companies');
  await expect.poll(names).toEqual(['Marsvik Seafood']);
});

test('what is still being typed when the filters are cleared filters nothing later', async () => {
  vi.useFakeTimers();
  filter('companyName').value = 'hal';
  on._etColFire(filter('companyName'));
  const operator = find<HTMLSelectElement>('.et-col-op[data-field=companyName]');
  operator.value = 'starts';
  find('#companyClearFiltersBtn').click();
  vi.advanceTimersByTime(1000);
  vi.useRealTimers();
  expect([on._companyColFilters, filter('companyName').value, operator.value]).toEqual([{}, '', 'contains']);
});

test('typing filters once the user has paused, and an operator without a value at once', async () => {
  vi.useFakeTimers();
  const change = vi.spyOn(on._entityRenderOpts['company']!, 'onColFilterChange');
  for (const text of ['h', 'ha', 'hal']) {
    filter('companyName').value = text;
    on._etColFire(filter('companyName'));
    vi.advanceTimersByTime(700);
  }
  expect(change).not.toHaveBeenCalled();
  vi.advanceTimersByTime(100);
  vi.useRealTimers();
  expect(change.mock.calls).toEqual([['companyName', { op: 'contains', val: 'hal' }]]);
  await expect.poll(names).toEqual(['Halden Pharma']);
  const operator = find<HTMLSelectElement>('.et-col-op[data-field=companyCity]');
  await on._clearNavFilters('company');
  operator.value = 'empty';
  operator.dispatchEvent(new Event('change'));
  await expect.poll(names).toEqual(['Ostrander Meats']);
  expect([filter('companyCity').disabled, filter('companyCity').placeholder]).toEqual([true, '—']);
});

test('the funnel counts the days of a column and leaves the rows of those that are ticked', async () => {
  find('th[data-column=seenAt] .funnel').click();
  const items = (): string[] =>
    [...document.querySelectorAll('#etColFilterPop [role=row]')].map((row) => row.textContent.replace(/\s+/g, ' ').trim());
  expect(items()).toEqual(['(empty)1', '8/14/20262', '8/15/20261']);
  find('#etCfAll').click();
  find('#etColFilterPop [role=row]:nth-child(3) .chk').click();
  on._etColFilterApply('company', 'seenAt');
  await expect.poll(() => names().sort()).toEqual(['Marsvik Seafood', 'Ostrander Meats']);
  expect(on._companyColFilters).toEqual({ seenAt: { vals: ['2026-08-14'], blanks: false } });
  expect(filter('seenAt').placeholder).toBe('1 value');
});

test('Enter in a funnel leaves what its search found, or what its condition left as it was typed', async () => {
  const type = async (box: string, words: string): Promise<void> => {
    find('th[data-column=companyCity] .funnel').click();
    await userEvent.fill(find(`#etColFilterPop ${box}`), words);
    await userEvent.keyboard('{Enter}');
  };
  await type('[type=search]', 'tren');
  await expect.poll(names).toEqual(['Halden Pharma']);
  await type('#etCfCondVal', 'asto');
  await expect.poll(names).toEqual(['Marsvik Seafood']);
  expect([on._companyColFilters, document.querySelector('#etColFilterPop')]).toEqual([
    { companyCity: { op: 'contains', val: 'asto' } },
    null,
  ]);
});

test('a filter of figures or days can be pressed and typed in, also once it leaves nothing', async () => {
  for (const field of ['companyRevenue', 'seenAt']) {
    await userEvent.click(filter(field));
    expect(document.activeElement).toBe(filter(field));
  }
  await userEvent.keyboard('2031{Enter}');
  await expect.poll(names).toEqual([]);
  expect(document.activeElement).toBe(filter('seenAt'));
});

test('ticks outlast a filter; the box over them tells of the rows that show', async () => {
  on._etRowCheck('company', 'c1', true);
  await on._entityRenderOpts['company']?.onColFilterChange?.('companyCity', { op: 'eq', val: 'Trenton' });
  const all = find<HTMLInputElement>('#et-chk-all-company');
  expect([all.checked, all.classList.contains('part')]).toEqual([false, true]);
  all.click();
  expect(on._getSelectionForType('company')).toMatchObject({
    ids: ['c1', 'c3'],
    items: [{ companyName: 'Marsvik Seafood' }, { companyName: 'Halden Pharma' }],
  });
  expect([all.checked, find('#et-selcount-company').textContent]).toEqual([true, '2 selected, 1 of them hidden by the filter']);
  all.click();
  expect(on._getSelectionForType('company').ids).toEqual(['c1']);
});

test('clearing several filters draws once', async () => {
  Object.assign(on._companyColFilters, { companyName: 'a', companyCity: { op: 'contains', val: '' }, seenAt: { op: 'notempty' } });
  const change = vi.spyOn(on._entityRenderOpts['company']!, 'onColFilterChange');
  on._etClearColFilters('company');
  expect(change).toHaveBeenCalledTimes(1);
  await expect.poll(() => names().length).toBe(4);
  expect(on._companyColFilters).toEqual({ companyCity: { op: 'contains', val: '' } });
});

test('a list that can not be read says so and can be asked for again', async () => {
  const rows = served.answers['/api/grid/rows'];
  served.answers['/api/grid/rows'] = Response.json({ ok: false, error: 'The disk is full.' }, { status: 500 });
  await on.goPanel('companies');
  expect(find('#companyList').textContent).toContain('Error loading');
  served.answers['/api/grid/rows'] = rows;
  find('#companyList button').click();
  await expect.poll(() => names().length).toBe(4);
});

test('a change that comes while the list is being read is shown, whichever answer comes first', async () => {
  const answer = served.answers['/api/grid/rows'] as () => { rows: unknown[] };
  const [before, asked, slow] = [answer(), Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  served.answers['/api/grid/rows'] = async () => (asked.resolve(), await slow.promise, before);
  const first = on.loadCompanyList();
  await asked.promise;
  served.answers['/api/grid/rows'] = () => ({ ...before, rows: before.rows.slice(1) });
  void refreshList('company');
  await expect.poll(() => names().length).toBe(3);
  slow.resolve();
  await first;
  expect(names().length).toBe(3);
  served.answers['/api/grid/rows'] = answer;
  await on.loadCompanyList();
});

test('no row moves while people are counted; the next time, who has most of them leads', async () => {
  const answer = served.answers['/api/grid/rows'];
  const before = names();
  const rows = companies.map(([id, name], at) => [id, name, at]);
  served.answers['/api/grid/rows'] = { ok: true, fields: ['companyName', 'contactsCount'], rows };
  await loadList('company');
  expect(names()).toEqual(before);
  await on.goPanel('companies');
  expect(names()).toEqual(before.toReversed());
  served.answers['/api/grid/rows'] = answer;
  await on.loadCompanyList();
});

test('a list that rests after a slow reading does not change under somebody who types there meanwhile', async () => {
  const answer = served.answers['/api/grid/rows'] as () => { rows: unknown[] };
  let readings = 0;
  served.answers['/api/grid/rows'] = async () => (await new Promise((done) => setTimeout(done, 100)), (readings += 1), answer());
  await expect.poll(async () => (await refreshList('company'), readings)).toBeGreaterThan(0);
  served.answers['/api/grid/rows'] = () => ({ ...answer(), rows: answer().rows.slice(1) });
  void refreshList('company');
  filter('companyName').focus();
  await new Promise((resolve) => setTimeout(resolve, 2500));
  expect(names()).toHaveLength(4);
  filter('companyName').blur();
  await expect.poll(() => names().length).toBe(3);
  served.answers['/api/grid/rows'] = answer;
  await on.loadCompanyList();
});

test('what is typed into a cell while the list is being read stays', async () => {
  const answer = served.answers['/api/grid/rows'] as () => { rows: unknown[][] };
  const [before, asked, slow] = [answer(), Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const cities = (city: string): unknown => ({ ...before, rows: before.rows.map(([id, name, , ...rest]) => [id, name, city, ...rest]) });
  served.answers['/api/grid/rows'] = async () => (asked.resolve(), await slow.promise, cities('Oslo'));
  const read = on.loadCompanyList();
  await asked.promise;
  on._updateLocalRecord('company', 'c1', 'companyCity', 'Salem');
  served.answers['/api/grid/rows'] = () => cities('Salem');
  slow.resolve();
  await read;
  expect(cells(1)).toEqual(Array(4).fill('Salem'));
  served.answers['/api/grid/rows'] = answer;
  await on.loadCompanyList();
});

test('a cell that was opened while the list was being read stays open until it is left', async () => {
  const answer = served.answers['/api/grid/rows'] as () => { rows: unknown[][] };
  const [asked, slow] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  served.answers['/api/grid/rows'] = async () => (asked.resolve(), await slow.promise, { ...answer(), rows: answer().rows.slice(1) });
  // After a slow one it rests first, and answers at once.
  void refreshList('company');
  await asked.promise;
  editCell(find('.body-row [data-field=companyCity]'), 'company', 'c1');
  await userEvent.keyboard('Sal');
  slow.resolve();
  await new Promise((resolve) => setTimeout(resolve, 100));
  await userEvent.keyboard('em');
  expect(find<HTMLInputElement>('.cell-edit').value).toBe('Salem');
  await userEvent.keyboard('{Escape}');
  await expect.poll(() => names().length).toBe(3);
  served.answers['/api/grid/rows'] = answer;
  await on.loadCompanyList();
});

test('the list of companies holds those that the server puts on this side, or on both', async () => {
  const ids = on._entityFullRows['company']!.map(({ id }) => id);
  served.answers['/api/company-sides'] = { ok: true, life: ids.slice(1), both: ids.slice(0, 1) };
  await on.loadCompanyList();
  await expect.poll(() => names().length).toBe(1);
  // And so do the values that a column can be filtered by.
  expect(on._etSourceRows('company')).toHaveLength(1);
});

test('the people of partners stand among the contacts only while these are narrowed to who is related to a record', async () => {
  const rows = [
    ['p1', 'Ada', null],
    ['p2', 'Ben', 'n1'],
  ];
  Object.assign(served.answers, {
    '/api/grid/rows': { ok: true, fields: ['firstName', 'partnerId'], rows },
    '/api/entity-links/n1': { ok: true, links: [] },
    '/api/entity-related-ids': { ok: true, ids: [] },
  });
  await on.goPanel('allcontacts');
  const people = (): unknown[] => on._entityRows['contact']!.map(({ firstName }) => firstName);
  expect(people()).toEqual(['Ada']);
  await on._etApplyRelFilter('contact', { type: 'partner', id: 'n1', label: 'Nordkai', group: 'Partners' });
  expect(people()).toEqual(['Ben']);
  await on._etClearRelFilter('contact');
  expect(people()).toEqual(['Ada']);
});

test('a person is found by the whole name as their script writes it, with the apostrophe of any keyboard, by their firm’s site and by their number', async () => {
  const rows = [
    ['p1', '太郎', '山田', '', '+81 3 1234 5678'],
    ['p2', 'Siobhán', 'O’Brien', 'so@harlow.example', '(503) 555-0148 x12'],
  ];
  served.answers['/api/grid/rows'] = { ok: true, fields: ['firstName', 'lastName', 'email', 'mobile'], rows };
  await on.goPanel('allcontacts');
  await on.fetchAllContacts();
  const found = async (words: string): Promise<string[]> => {
    await userEvent.fill(find('#allContactsSearch'), words);
    return [...document.querySelectorAll('#allContactsList .body-row')].map((row) => row.textContent.replace(/\s+/g, ' '));
  };
  for (const words of ['山田太郎', '山田 太郎', '太郎 山田'])
    await expect.poll(() => found(words)).toEqual([expect.stringContaining('山田')]);
  for (const words of ["o'brien", 'Dr. O’Brien', 'obrien', 'O’Brien, Siobhan', 'https://www.harlow.example/team', '+1 503.555.0148'])
    await expect.poll(() => found(words)).toEqual([expect.stringContaining('O’Brien')]);
  await found('');
});

test('who is in CT is found in Connecticut; a state that is only abbreviated stays as it is written', async () => {
  const rows = [
    ['p1', 'Ana', 'CT'],
    ['p2', 'Bo', 'Connecticut'],
    ['p3', 'Cy', 'WA'],
  ];
  served.answers['/api/grid/rows'] = { ok: true, fields: ['firstName', 'personState'], rows };
  await on.goPanel('allcontacts');
  await on.fetchAllContacts();
  const states = find<HTMLSelectElement>('#allContactsStateFilter');
  expect([...states.options].map(({ text }) => text)).toEqual(['All states', 'Connecticut', 'WA']);
  const idsIn = (): (string | undefined)[] =>
    [...document.querySelectorAll<HTMLElement>('#allContactsList .body-row')].map(({ dataset }) => dataset['id']);
  for (const [state, ids] of Object.entries({ Connecticut: ['p1', 'p2'], WA: ['p3'], '': ['p1', 'p2', 'p3'] })) {
    await userEvent.selectOptions(states, state);
    await expect.poll(idsIn).toEqual(ids);
  }
});

test('people stand on the side of their account, and on both without one', async () => {
  served.answers['/api/company-sides'] = { ok: true, life: ['gym'], both: [] };
  const rows = [
    ['p1', 'Ada', 'sea'],
    ['p2', 'Ben', 'gym'],
    ['p3', 'Cleo', null],
  ];
  served.answers['/api/grid/rows'] = { ok: true, fields: ['firstName', 'companyId'], rows };
  await on.fetchAllContacts();
  expect(on._entityRows['contact']!.map(({ firstName }) => firstName)).toEqual(['Ada', 'Cleo']);
  served.answers['/api/grid/rows'] = { ok: true, fields: ['firstName', 'companyId'], rows: rows.slice(1, 2) };
  await on.fetchAllContacts();
  expect(document.getElementById('panel-allcontacts')?.textContent).toContain('No contacts on this side. They all belong to life.');
});

test('a closed deal stands in the list with the day on which it closed', async () => {
  const fields = ['name', 'closeDate', 'stage', 'stageEnteredAt'];
  const columns = fields.slice(0, 2).map((key, order) => ({ key, label: key, visible: true, width: 140, order }));
  const rows = [
    ['o1', 'Loggers', '2026-03-31', 'Closed Won', '2026-03-02T10:00:00'],
    ['o2', 'Roof', '2026-03-31', 'Proposal', '2026-03-02T10:00:00'],
  ];
  served.answers['/api/entity-columns'] = { ok: true, columns, availableFields: fields, readonlyFields: [] };
  served.answers['/api/grid/rows'] = { ok: true, fields, rows };
  await on.goPanel('opportunities');
  const days = (): string[] => [...document.querySelectorAll('#oppListBody .body-row')].map(({ textContent }) => textContent);
  await expect.poll(days).toEqual([expect.stringContaining('3/2/2026'), expect.stringContaining('3/31/2026')]);
});

test('a list without leads leads to those that the website’s forms brought', async () => {
  served.answers['/api/grid/rows'] = { ok: true, fields: ['name'], rows: [] };
  await on.goPanel('custom:lead');
  await expect.poll(() => document.body.innerText).toMatch(/No leads yet[^]*Pull now/);
});

test('the newest lead stands first', async () => {
  const rows = ['2026-03-02T09:00:00.000Z', '2026-03-02T11:00:00.000Z', '2026-02-27T10:00:00.000Z'].map((at) => [at, `Lead of ${at}`, at]);
  served.answers['/api/grid/rows'] = { ok: true, fields: ['name', 'createdAt'], rows };
  await loadList('lead');
  const shown = (): string[] => [...document.querySelectorAll('#list-lead .body-row')].map(({ textContent }) => textContent);
  await expect.poll(shown).toEqual([/02T11/, /02T09/, /27T10/].map((at) => expect.stringMatching(at)));
});
