import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import '../style/cards.css';
import { html } from '#core/page/html.ts';
import { dealLists } from './home.ts';
import { wzReps } from './reps.ts';
import { trackRecord } from './sales.ts';

test('a page without amounts has no column for them', () => {
  const headings = (amount: number): string[] => {
    const box = document.createElement('div');
    const lists = { pipeline: [{ cid: 'c1', account: 'Marsvik', deal: 'Cold room', stage: 'Proposal', amount, closeDate: '2027-03-02' }] };
    box.innerHTML = html`${dealLists({ lists })}`.text;
    return [...box.querySelectorAll('th')].map(({ textContent }) => textContent);
  };
  expect(headings(9000)).toEqual(['Account', 'Deal', 'Stage', 'Amount', 'Closes']);
  expect(headings(0)).toEqual(['Account', 'Deal', 'Stage', 'Closes']);
});

test('a quota that is nearly met does not read as met, and the quarter stands on one line on a phone', async () => {
  const quarter = { key: 'q', label: 'Q4 2026', won: 1, wonAmount: 199_400, lost: 0, lostAmount: 0, quota: 200_000 };
  const box = document.createElement('div');
  box.innerHTML = html`${trackRecord({ record: { quarters: [quarter] } } as Parameters<typeof trackRecord>[0])}`.text;
  expect(box.textContent).toContain('99% of $200K');
  await page.viewport(390, 800);
  document.body.append(box);
  expect(box.querySelector('summary b')?.getBoundingClientRect().height).toBeLessThan(30);
});

test('an account that two reps work counts for both', () => {
  const [ann, ben] = [{ name: 'Ann' }, { name: 'Ben' }];
  const accounts = [
    { cid: 'c1', name: 'Marsvik', sender: ann, colleagues: [ben] },
    { cid: 'c2', name: 'Tundra', sender: ann },
  ];
  expect(wzReps({ accounts, senders: [ann, ben] })).toMatchObject([
    { name: 'Ann', cur: 2 },
    { name: 'Ben', cur: 1, accounts: [{ cid: 'c1' }] },
  ]);
});
