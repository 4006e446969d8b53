import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import type { CardContext } from '#core/page/sections.ts';
import type { Served } from '#core/page/testing.ts';
import { openBoard, section } from '../testing.ts';

let served: Served;
const path = '/api/entity/field-value';
const sent = (): unknown[] => served.asked.filter((one) => one.path === path).map(({ body }) => body);
const cell = (key: string): HTMLElement => document.querySelector<HTMLElement>(`dd[data-fk=${key}]`)!;
const toasts = (): string[] => [...document.querySelectorAll('.toast')].map(({ textContent }) => textContent.trim().replace(/\s+/g, ' '));

/** Opens the editor of a field by its button, types, and leaves it by a key. */
function type(key: string, value: string, leave: string): void {
  cell(key).querySelector<HTMLElement>('[aria-label^=Edit]')!.click();
  const input = cell(key).querySelector<HTMLInputElement>('input, select')!;
  input.value = value;
  input.dispatchEvent(new KeyboardEvent('keydown', { key: leave, bubbles: true }));
}

beforeEach(async () => {
  section('company_details', { renderEntity: (context) => html`<dl>${on._cardCoreRows(context)}</dl>` });
  served = await openBoard([{ type: 'company_details', enabled: true, x: 1, y: 1, w: 4, h: 6 }], 'company');
  Object.assign(on._entityDetailState!.record, { companyCity: 'Astoria', companyRevenue: 38_000_000, companyState: 'Bavaria' });
  await on._entityDetailRefresh();
  served.answers[path] = { ok: true };
});

test('a field is changed where it stands, and nothing else is sent', async () => {
  type('companyCity', 'Ilwaco', 'Enter');
  await on._zvInlineCommit();
  await vi.waitFor(() => expect(cell('companyCity').textContent?.trim()).toBe('Ilwaco'));
  expect(sent()).toEqual([{ entityType: 'company', entityId: 'b-1', key: 'companyCity', value: 'Ilwaco' }]);
});

test('how an event is held stands in words, and its key is not to be typed', () => {
  const row = String(on._edtRenderFieldVal('eventFormat', 'in_person', 'text'));
  expect(row).toContain('In person');
  expect(row).not.toContain('in_person');
  expect(String(on._edtRenderFieldVal('ownerAbsentee', 'Yes', 'text', 'Owner’s post'))).toContain('>elsewhere<');
});

test('a typed amount is stored as its number', async () => {
  type('companyRevenue', 'Over $100 million annually', 'Enter');
  await vi.waitFor(() => expect(cell('companyRevenue').textContent?.trim()).toBe('$100,000,000'));
  expect(sent()).toMatchObject([{ value: '100000000' }]);
});

test('what was not changed, or given up, sends nothing and looks as before', () => {
  const before = cell('companyCity').innerHTML;
  type('companyCity', 'Astoria', 'Enter');
  type('companyCity', 'Ilwaco', 'Escape');
  expect([cell('companyCity').innerHTML, sent()]).toEqual([before, []]);
  type('companyState', 'Bavaria', 'Enter');
  expect([cell('companyState').textContent?.trim(), sent()]).toEqual(['Bavaria', []]);
});

test('a yes or no opens as it is, and stays so when it is only looked at', async () => {
  const line = ({ record, type }: CardContext): Html =>
    on._edtRefWith(record, type, () => on._edtRenderFieldVal('hot', record['hot'], 'text'));
  section('company_details', { renderEntity: (context) => html`<dl>${line(context)}</dl>` });
  for (const hot of [true, false]) {
    on._entityDetailState!.record['hot'] = hot;
    await on._entityDetailRefresh();
    cell('hot').querySelector<HTMLElement>('[aria-label^=Edit]')!.click();
    const choice = cell('hot').querySelector('select')!;
    expect(choice.value).toBe(String(hot));
    choice.blur();
    await vi.waitFor(() => expect(cell('hot').textContent?.trim()).toBe(hot ? 'Yes' : 'No'));
  }
  expect(sent()).toEqual([]);
});

test('a day that is half typed is not saved as none: Enter says what is missing, and who leaves it has changed nothing', async () => {
  section('opportunity_details', { renderEntity: (context) => html`<dl>${on._cardCoreRows(context)}</dl>` });
  served = await openBoard([{ type: 'opportunity_details', enabled: true, x: 1, y: 1, w: 4, h: 6 }], 'opportunity');
  on._entityDetailState!.record['closeDate'] = '2030-05-04';
  await on._entityDetailRefresh();
  const before = cell('closeDate').innerHTML;
  cell('closeDate').querySelector<HTMLElement>('[aria-label^=Edit]')!.click();
  const input = cell('closeDate').querySelector<HTMLInputElement>('input[type=date]')!;
  await userEvent.keyboard('{Backspace}{Enter}');
  expect([document.activeElement, sent()]).toEqual([input, []]);
  input.blur();
  await vi.waitFor(() => expect(cell('closeDate').innerHTML).toBe(before));
  expect(sent()).toEqual([]);
});

test('a refused change is taken back, and says why unless it is silent; the next try goes on from what was typed', async () => {
  served.answers[path] = { ok: false, error: 'Locked by a colleague.' };
  const before = cell('companyCity').innerHTML;
  for (const silent of [true, false]) {
    cell('companyCity').querySelector<HTMLElement>('[aria-label^=Edit]')!.click();
    cell('companyCity').querySelector('input')!.value = 'Ilwaco';
    await on._zvInlineCommit(silent);
    expect([cell('companyCity').innerHTML, toasts().length]).toEqual([before, silent ? 0 : 1]);
  }
  expect(toasts()).toEqual(['Save failed Locked by a colleague.']);
  const found = ['Ilwaco', 'Astoria'].map(() => {
    cell('companyCity').querySelector<HTMLElement>('[aria-label^=Edit]')!.click();
    const input = cell('companyCity').querySelector('input')!;
    const { value } = input;
    input.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    return value;
  });
  expect(found).toEqual(['Ilwaco', 'Astoria']);
});

test.each(['Ilwaco', 'Astoria'])('a colleague’s change to another field waits while %s is being typed', async (typed) => {
  cell('companyCity').querySelector<HTMLElement>('[aria-label^=Edit]')!.click();
  const input = cell('companyCity').querySelector('input')!;
  input.value = typed;
  on._entityDetailState!.record['companyRevenue'] = 5;
  await on._entityDetailRefresh();
  expect([cell('companyCity').querySelector('input'), document.activeElement]).toEqual([input, input]);
  await on._zvInlineCommit();
  expect([cell('companyCity'), cell('companyRevenue')].map(({ textContent }) => textContent?.trim())).toEqual([typed, '$5']);
});
