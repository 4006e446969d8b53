import { expect, test } from 'vitest';
import { html } from './html.ts';
import { drawRowsInView, fillRows, lateRows } from './late-rows.ts';
import './style/index.css';

const rows = Array.from({ length: 200 }, (_, at) => at);
const shown = (): number[] => [...document.querySelectorAll('.li')].map(({ textContent }) => Number(textContent));

/** A card that shows ten rows. */
function write(names: readonly number[]): HTMLElement {
  const list = lateRows(names, (at) => html`<div class="li">${at}</div>`);
  document.body.innerHTML = html`<div class="card" style="height:441px;overflow:auto">${list}</div>`.text;
  return document.querySelector('.card')!;
}

test('a long card has the rows in view and its whole height; the others come as it is scrolled, in their order', async () => {
  const card = write(rows);
  drawRowsInView(card);
  expect([shown(), card.scrollHeight]).toEqual([rows.slice(0, 10), 200 * 44]);
  card.scrollTop = 50 * 44;
  await expect.poll(shown).toContain(60);
  expect([shown().length < 100, card.scrollTop, card.scrollHeight]).toEqual([true, 50 * 44, 200 * 44]);
  card.scrollTop = card.scrollHeight;
  await expect.poll(shown).toEqual(rows);
});

test('all rows are drawn at once for who needs them, also long after the card was written', () => {
  const card = write(rows);
  for (let other = 0; other < 100; other++) lateRows([...rows, other], () => html``);
  fillRows(card);
  expect(shown()).toEqual(rows);
});

test('a card is written alike for the same rows, and otherwise when one of those to come has changed', () => {
  const text = write(rows).innerHTML;
  expect(write(rows).innerHTML).toBe(text);
  expect(write(rows.with(199, 0)).innerHTML).not.toBe(text);
});
