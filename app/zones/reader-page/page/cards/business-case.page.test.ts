import { expect, test } from 'vitest';
import { businessCase } from './business-case.ts';

test('the business case of a short page says its overview once, and a bare title ends in no dash', () => {
  const place = document.createElement('div');
  const points = [
    { title: 'Overview', text: 'Every room watched...' },
    { title: 'Website audit', text: '' },
  ];
  place.innerHTML = String(businessCase({ v: 1, why: 'Every room watched, day and night.', points }));
  expect([...place.querySelectorAll('li')].map(({ textContent }) => textContent)).toEqual(['Website audit']);
  expect(place.textContent).toContain('Every room watched, day and night.');
});
