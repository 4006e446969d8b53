import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import type { Served } from '#core/page/testing.ts';
import { refreshList } from '../lists/list.ts';
import { companies, find, openLists } from '../testing.ts';

let served: Served;
const saved = (): unknown[] => served.asked.filter(({ path }) => path === '/api/entity-field').map(({ body }) => body);
const city = (id: string): HTMLElement => find(`[data-id=${id}] [data-field=companyCity]`);

beforeAll(async () => (served = await openLists()));
beforeEach(() => {
  served.asked.length = 0;
  served.answers['/api/entity-field'] = { ok: true };
});

test('a cell is edited in place and keeps what was typed, also when its row is drawn anew', async () => {
  await userEvent.click(city('c1'));
  await userEvent.keyboard('Salem{Enter}');
  expect(city('c1').textContent).toBe('Salem');
  await expect.poll(saved).toEqual([{ entityType: 'company', entityId: 'c1', field: 'companyCity', value: 'Salem' }]);
  await on.filterCompanyList();
  expect([city('c1').textContent, on.allCompanies.find(({ id }) => id === 'c1')?.['companyCity']]).toEqual(['Salem', 'Salem']);

  served.answers['/api/entity-field'] = { ok: true, value: 1_500_000 };
  const revenue = find('[data-id=c1] [data-field=companyRevenue]');
  await userEvent.click(revenue);
  await userEvent.keyboard('1.5m{Enter}');
  await expect.poll(() => [revenue.textContent, revenue.dataset['raw']]).toEqual(['$1,500,000', '1500000']);
  served.answers['/api/entity-field'] = { ok: true, value: '' };
  await userEvent.click(city('c1'));
  await userEvent.keyboard('{Delete}{Enter}');
  await expect.poll(() => [city('c1').textContent, city('c1').classList.contains('saved')]).toEqual(['∅', true]);
});

test('Escape, and an editor left as it was, send nothing; another cell saves the one before', async () => {
  await userEvent.click(city('c2'));
  await userEvent.keyboard('Macon{Escape}');
  expect(city('c2').textContent).toBe('Savannah');
  await userEvent.click(city('c2'));
  await userEvent.keyboard('{Tab}');
  expect(saved()).toEqual([]);
  await userEvent.click(city('c2'));
  await userEvent.keyboard('Macon');
  await userEvent.click(city('c3'));
  await expect.poll(saved).toMatchObject([{ entityId: 'c2', value: 'Macon' }]);
  on._cancelCellEdit();
});

test('an editor that is left as it was shows what somebody else has written meanwhile', async () => {
  await userEvent.click(city('c3'));
  on._updateLocalRecord('company', 'c3', 'companyCity', 'Camden');
  await userEvent.keyboard('{Escape}');
  expect([city('c3').textContent, city('c3').dataset['raw'], saved()]).toEqual(['Camden', 'Camden', []]);
});

test('a change elsewhere waits until the cell in which somebody types is left', async () => {
  const rows = served.answers['/api/grid/rows'];
  await userEvent.click(city('c3'));
  await userEvent.keyboard('Ber');
  served.answers['/api/grid/rows'] = {
    ok: true,
    fields: ['companyName', 'companyCity', 'companyRevenue', 'seenAt'],
    rows: companies.map(([id, name, place]) => [id, name, place, 5, null]),
  };
  await refreshList('company');
  await userEvent.keyboard('gen{Enter}');
  await expect.poll(saved).toMatchObject([{ entityId: 'c3', value: 'Bergen' }]);
  await expect.poll(() => find('[data-id=c3] [data-field=companyRevenue]').textContent).toBe('$5');
  served.answers['/api/grid/rows'] = rows;
  await refreshList('company');
});

test('a text of several lines keeps them, also when it is only looked at', async () => {
  const cell = Object.assign(document.createElement('td'), { textContent: '1 Elm St\nAmes' });
  document.body.append(cell);
  on._cellEdit({ stopPropagation() {}, currentTarget: cell } as unknown as Event, 'company', 'c5', 'address');
  await userEvent.keyboard('{Tab}');
  expect([cell.textContent, saved()]).toEqual(['1 Elm St\nAmes', []]);
  cell.remove();
});

test('a value that can not be saved goes back, with the reason', async () => {
  served.answers['/api/entity-field'] = { ok: false, error: 'This record was not found.' };
  on._cellEdit({ stopPropagation() {}, currentTarget: city('c4') } as unknown as Event, 'company', 'c4', 'companyCity');
  find<HTMLInputElement>('.cell-edit').value = 'Omaha';
  await on._commitCellEdit();
  expect([city('c4').textContent, city('c4').dataset['raw'], on.allCompanies.find(({ id }) => id === 'c4')?.['companyCity']]).toEqual([
    '',
    '',
    '',
  ]);
  expect(find('#toasts').textContent).toContain('Save failed: This record was not found.');
  // A press on another row saves it too, and draws the rows anew.
  const before = city('c3').textContent;
  await userEvent.click(city('c3'));
  await userEvent.keyboard('Omaha');
  await userEvent.click(city('c2'));
  await expect.poll(() => [city('c3').textContent, city('c3').classList.contains('failed')]).toEqual([before, true]);
  on._cancelCellEdit();
});

test('a status that the list does not know stays, unless another is chosen', async () => {
  const cell = document.createElement('td');
  cell.textContent = 'On holiday';
  document.body.append(cell);
  const open = (): HTMLSelectElement => {
    on._cellEdit({ stopPropagation() {}, currentTarget: cell } as unknown as Event, 'contact', 'p1', 'status');
    return cell.querySelector('select') as HTMLSelectElement;
  };
  expect([open().value, [...open().options].map(({ text }) => text)]).toEqual([
    'On holiday',
    ['On holiday', '(none)', 'replied', 'opt-out', 'REMOVE', 'paused', 'stopped', 'call booked'],
  ]);
  await on._commitCellEdit();
  expect([saved(), cell.textContent]).toEqual([[], 'On holiday']);
  const choice = open();
  choice.value = 'paused';
  choice.dispatchEvent(new Event('change'));
  await expect.poll(saved).toMatchObject([{ entityType: 'contact', field: 'status', value: 'paused' }]);
});

test('deleting goes on past a record that fails, and says how many of each there were', async () => {
  served.answers['/api/entity-delete'] = ({ entityId }: { entityId: string }) =>
    entityId === 'c2' ? { ok: false, error: 'locked' } : { ok: true };
  const pruned = vi.spyOn(on, '_pruneRecentlyViewed');
  for (const id of ['c1', 'c2', 'c3']) on._etRowCheck('company', id, true);
  const done = on._etDeleteSelected('company');
  expect(find('#confirmModal').textContent).toContain('This will permanently remove 3 companies and cannot be undone.');
  find('#confirmOkBtn').click();
  await done;
  expect([...document.querySelectorAll('.toast')].at(-1)?.textContent).toContain('2 deleted, 1 failed');
  await expect
    .poll(() => [...document.querySelectorAll<HTMLElement>('.body-row')].map(({ dataset }) => dataset['id']).sort())
    .toEqual(['c2', 'c4']);
  expect(pruned).toHaveBeenCalledWith('company', ['c1', 'c3']);
  expect(on._getSelectionForType('company').ids).toEqual([]);
});

test('while many records are deleted the list closes up: no room stands empty where the first ones were', async () => {
  await on.loadCompanyList();
  const shown = (): (string | undefined)[] => [...document.querySelectorAll<HTMLElement>('.body-row')].map(({ dataset }) => dataset['id']);
  let now = performance.now();
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now);
  let closedUp = false;
  served.answers['/api/entity-delete'] = async ({ entityId }: { entityId: string }) => {
    now += 1000;
    if (entityId !== 'c3') return { ok: true };
    // The last one is still at work.
    await expect.poll(() => shown().toSorted()).toEqual(['c3', 'c4']);
    closedUp = true;
    return { ok: false, error: 'locked' };
  };
  for (const id of ['c1', 'c2', 'c3']) on._etRowCheck('company', id, true);
  const done = on._etDeleteSelected('company');
  find('#confirmOkBtn').click();
  await done;
  clock.mockRestore();
  expect(closedUp).toBe(true);
});

test('the question counts what a filter hides; a grid that another screen owns loses its rows too', async () => {
  const container = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'boats' }));
  const draw = (...ids: string[]): Promise<void> =>
    on.renderEntityTable({ type: 'boat', containerId: 'boats', rows: ids.map((id) => ({ id })) });
  await draw('b1', 'b2', 'b3');
  for (const id of ['b1', 'b2']) on._etRowCheck('boat', id, true);
  await draw('b1', 'b3');
  served.answers['/api/entity-delete'] = { ok: true };
  const done = on._etDeleteSelected('boat');
  expect(find('#confirmModal').textContent).toContain('1 of them is hidden by the filter');
  find('#confirmOkBtn').click();
  await done;
  await expect.poll(() => container.querySelector('.list-count')?.textContent).toMatch(/^1 /);
  container.remove();
});

test('an account opens by its id, also when it is a partner', async () => {
  const opened = vi.fn();
  vi.stubGlobal('_openEntityPage', opened);
  served.answers['/api/entity-types'] = { ok: true, types: {} };
  served.answers['/api/entity/partner/x1'] = { ok: true, record: { id: 'x1', name: 'Birch Lane' } };
  await on.openCompanyById('c4');
  await on.openCompanyById('x1');
  await on.openCompanyById('nobody');
  expect(opened.mock.calls.map(([type, id]) => [type, id])).toEqual([
    ['company', 'c4'],
    ['partner', 'x1'],
  ]);
});

test.each([
  { type: 'contact', page: 'allcontacts', list: '#allContactsList', fields: ['firstName', 'status'], from: 'paused', to: 'call booked' },
  { type: 'opportunity', page: 'opportunities', list: '#oppListBody', fields: ['name', 'stage'], from: 'Proposal', to: 'Customer Commit' },
])('where the $type stands is chosen in the list, by keyboard', async ({ type, page, list, fields, from, to }) => {
  const columns = fields.map((key, order) => ({ key, label: key, visible: true, width: 140, order }));
  served.answers['/api/entity-columns'] = { ok: true, columns, availableFields: fields, readonlyFields: [] };
  served.answers['/api/grid/rows'] = { ok: true, fields, rows: [['p1', 'Ana', from]] };
  await on.goPanel(page);
  find(`${list} [role=grid]`).focus();
  // The list of choices is a window of its own, which takes the keys a moment after it was asked for.
  for (const key of ['{ArrowRight}', '{Enter}', '{ArrowDown}', '{ArrowDown}', '{Enter}']) await userEvent.keyboard(key);
  await expect.poll(saved).toEqual([{ entityType: type, entityId: 'p1', field: fields[1], value: to }]);
  expect(document.activeElement).toBe(find(`${list} [role=grid]`));
});

test('a record may go to a colleague who owns nothing yet', async () => {
  const people = [{ name: 'Dario Conti', hasInstance: true }, { name: 'Somebody without the app' }];
  served.answers['/api/org/roster'] = { ok: true, orgId: 'org-1', people };
  document.body.append(Object.assign(document.createElement('datalist'), { id: 'ownerNames' }));
  await on._fillOwnerDatalist();
  const offered = [...document.querySelectorAll<HTMLOptionElement>('#ownerNames option')].map(({ value }) => value);
  expect(offered).toContain('Dario Conti');
  expect(offered).not.toContain('Somebody without the app');
});
