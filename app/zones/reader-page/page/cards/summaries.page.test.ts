import { expect, test } from 'vitest';
import { briefHtml, clSummaryHtml } from './summaries.ts';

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

test('notes that a recorder wrote as Markdown read like any other', () => {
  const box = document.createElement('div');
  const said = (): string[] => [...box.querySelectorAll('p, h4, li')].map((one) => `${one.localName} ${one.textContent}`);
  box.innerHTML = String(clSummaryHtml('**Anna** wants two rooms.\n\n## Next steps\n* Send the **offer**\n– Ring her'));
  expect(said()).toEqual(['p Anna wants two rooms.', 'h4 Next steps', 'li Send the offer', 'li Ring her']);
});
