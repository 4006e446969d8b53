import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { openFrame, serve } from '#core/page/testing.ts';

const results = [
  { id: 'c1', name: 'Harlow & Sons', sub: 'Astoria' },
  { id: 'c2', name: 'Harlow Marine', sub: '' },
];
serve({ '/api/entity-search': { ok: true, results } });
const { _zvCompanyPick } = await import('./pickers.ts');

test.for([
  ['{ArrowDown}{Enter}', results[1]],
  ['{ArrowUp}{Enter}', { create: 'Harlow' }],
  ['{Escape}{Escape}', undefined],
] as const)('the company picker answers %s', async ([keys, picked]) => {
  openFrame();
  const asked = _zvCompanyPick({ title: 'Which company?', guess: 'Harlow', allowCreate: true });
  await expect.poll(() => document.querySelectorAll('[role=option]').length).toBe(3);
  await userEvent.keyboard(keys);
  expect(await asked).toEqual(picked);
});
