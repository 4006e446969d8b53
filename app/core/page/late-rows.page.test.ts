import { expect, test } from 'vitest';
import { html } from './html.ts';
import { fillRows, lateRows } from './late-rows.ts';

const rows = Array.from({ length: 50 }, (_, at) => at);
const shown = (): string => document.body.textContent;
const write = (names: readonly number[]): string => (document.body.innerHTML = lateRows(names, (at) => html`<i>${at} </i>`).text);

test('the last rows of a long card come by themselves, in their order, or at once for who looks at its end', async () => {
  const text = write(rows);
  expect(document.querySelectorAll('i').length).toBeLessThan(50);
  await expect.poll(shown).toBe(rows.map((at) => `${at} `).join(''));

  expect(write(rows)).toBe(text);
  fillRows(document.body);
  expect(document.querySelectorAll('i')).toHaveLength(50);
  // What is told by the first rows alone would stay as it was when a later one changes.
  expect(write(rows.with(49, 100))).not.toBe(text);
});
