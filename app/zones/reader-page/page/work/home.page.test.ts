import { expect, test } from 'vitest';
import { html } from '#core/page/html.ts';
import { dealLists } from './home.ts';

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
