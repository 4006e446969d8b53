import { expect, test, vi } from 'vitest';
import { serve } from '#core/page/testing.ts';
import type { TargetRow } from '../../shared/targets/targets.ts';

const target = (cid: string): TargetRow => ({ cid, name: cid, state: 'new', by: '', at: '', addedAt: '', hasDeal: false, deals: 0 });
const ask = { id: 'l1', by: 'Mia', at: '', names: ['Harlow', 'Nord'], found: 1, unsure: 1, missing: 1, status: 'open' };
const path = '/api/work-zone/targets';
const { asked } = serve({
  [`${path}/list`]: { ok: true, rows: ['a', 'b', 'c'].map(target), asks: [ask] },
  [`${path}/bulk-remove`]: { ok: true, removed: 2 },
  [`${path}/resolve`]: {
    ok: true,
    matched: [
      { cid: 'a', name: 'a' },
      { cid: 'd', name: 'Harlow' },
    ],
    unsure: [
      {
        asked: 'Nord',
        options: [
          { cid: 'e', name: 'Nord AS' },
          { cid: 'f', name: 'Nord Ltd' },
        ],
      },
    ],
    unmatched: ['<b>New</b>', 'https://www.frost-line.example/about'],
  },
  [`${path}/create`]: { ok: true, added: 1, already: 0, created: 1 },
  [`${path}/add`]: { ok: true, added: 1, already: 0, ownLife: ['Dr. Lind'] },
  [`${path}/ask-done`]: { ok: true, changed: true },
  '/api/lists/all': { ok: true, lists: [] },
});
await import('../second-half.ts');
await import('../screens.ts');
const { on } = await import('#core/page/handlers.ts');
const { load, targetsCard } = await import('./card.ts');

const find = <Kind extends HTMLElement>(selector: string): Kind => document.querySelector<Kind>(selector)!;
const toasts = (): string => document.getElementById('toasts')?.textContent ?? '';
const sent = (route: string): unknown[] => asked.filter((one) => one.path === `${path}/${route}`).map(({ body }) => body);

test('many are taken off by a second press for the same number alone', async () => {
  document.body.innerHTML = targetsCard('').text;
  await load('Work-1');
  const [first, second, third] = document.querySelectorAll<HTMLInputElement>('.wzTgTick');
  const button = find<HTMLButtonElement>('.wz-bulk .danger');
  vi.useFakeTimers();
  for (const box of [first!, second!, third!]) box.click();
  button.click();
  expect(button.textContent).toBe('Press again: take 3 off');
  third!.click();
  button.click();
  expect([button.textContent, sent('bulk-remove')]).toEqual(['Press again: take 2 off', []]);
  vi.advanceTimersByTime(5000);
  expect(button.textContent).toBe('Take ticked off');
  vi.useRealTimers();
  button.click();
  button.click();
  await expect.poll(toasts).toContain('2 taken off');
  expect(sent('bulk-remove')).toEqual([{ id: 'Work-1', cids: ['a', 'b'] }]);
});

test('a reader’s list is looked up at once; what is ticked is made and added, and the list is done', async () => {
  await on._zvWtDialog('l1');
  expect(find<HTMLTextAreaElement>('#wtNames').value).toBe('Harlow\nNord');
  const ticked = [...document.querySelectorAll<HTMLInputElement>('#wtFound input:checked')].map(({ value }) => value);
  expect(ticked).toEqual(['d', '<b>New</b>', 'Frost Line']);
  find<HTMLInputElement>('.wtSite').value = ' new.example ';
  await on._zvWtAdd(find('#wzTgDlg .primary'));
  expect(sent('create')).toEqual([
    {
      id: 'Work-1',
      items: [
        { name: '<b>New</b>', website: 'new.example' },
        { name: 'Frost Line', website: 'frost-line.example' },
      ],
    },
  ]);
  expect(sent('add')).toEqual([{ id: 'Work-1', cids: ['d'] }]);
  expect(toasts()).toMatch(
    /2 targets added\s*1 new account made\. Dr\. Lind: left out, as your own life is on nobody’s page\. Press Update now to put them on the page\./,
  );
  await expect.poll(() => sent('ask-done')).toEqual([{ id: 'Work-1', askId: 'l1' }]);
});

test('names that were typed since the last look-up are looked up before anything is added', async () => {
  await on._zvWtDialog('');
  const [before, looked] = [sent('add').length, sent('resolve').length];
  find<HTMLTextAreaElement>('#wtNames').value = 'Harlow';
  await on._zvWtAdd(find('#wzTgDlg .primary'));
  expect([sent('resolve').slice(looked), sent('add').length]).toEqual([[{ names: 'Harlow' }], before]);
  await on._zvWtAdd(find('#wzTgDlg .primary'));
  expect(sent('add')).toHaveLength(before + 1);
});
