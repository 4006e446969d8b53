import { expect, test } from 'vitest';
import { briefHtml } from './summaries.ts';

test.each([
  ['Export: cod and haddock', 'Export:', 'Export: cod and haddock'],
  ['See https://marsvik.example', undefined, 'See https://marsvik.example'],
  ['Elin is in the hall until 14:30', undefined, 'Elin is in the hall until 14:30'],
])('of %j in an account brief, %j stands out', (item, lead, text) => {
  const box = document.createElement('div');
  box.innerHTML = briefHtml({ priorities: [item] }).text;
  const [shown] = box.getElementsByTagName('li');
  expect([shown?.querySelector('b')?.textContent, shown?.textContent]).toEqual([lead, text]);
});
