import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { openFrame, serve } from '#core/page/testing.ts';

const results = [
  { id: 'c1', name: 'Harlow & Sons', sub: 'Astoria' },
  { id: 'c2', name: 'Harlow Marine', sub: '' },
];
const { asked: requests } = serve({ '/api/entity-search': { ok: true, results } });
const { _zvCompanyPick, _zvContactPick } = await import('./pickers.ts');

test.for([
  ['{ArrowDown}{Enter}', results[1]],
  ['{ArrowUp}{Enter}', { create: 'Harlow' }],
  ['{Escape}', undefined],
] as const)('the company picker answers %s', async ([keys, picked]) => {
  openFrame();
  const asked = _zvCompanyPick({ title: 'Which company?', guess: 'Harlow', allowCreate: true });
  await expect.poll(() => document.querySelectorAll('[role=option]').length).toBe(3);
  await userEvent.keyboard(keys);
  expect(await asked).toEqual(picked);
});

test('the contact picker looks for a name without what stands around it on pages and in mails', async () => {
  openFrame();
  const asked = _zvContactPick({ title: 'Who is it?', guess: 'Prof. Karl Weiß, PhD' });
  await expect.poll(() => requests.at(-1)?.query.get('q')).toBe('Karl Weiß');
  await userEvent.keyboard('{Escape}');
  expect(await asked).toBeUndefined();
});
