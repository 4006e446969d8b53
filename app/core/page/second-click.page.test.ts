import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import './second-click.ts';

const pressed: string[] = [];
vi.stubGlobal('_took', (row: string) => {
  pressed.push(`took ${row}`);
  document.querySelector(`[data-row="${row}"]`)!.remove();
});
vi.stubGlobal('_ticked', (box: HTMLInputElement) => {
  pressed.push(`ticked ${box.parentElement!.textContent.trim()}`);
  box.closest('p')!.remove();
});
vi.stubGlobal('_turned', (page: number) => {
  pressed.push(`page ${page}`);
  const { className } = document.querySelector('nav button')!;
  document.querySelector('nav')!.innerHTML = turning(page, className);
});
vi.stubGlobal('_opened', () => {
  pressed.push('opened');
  document.body.innerHTML = '<button onclick="_took(\'all\')" data-row="all" style="position:fixed;inset:0">Delete</button>';
});
const turning = (page: number, look = ''): string => `Page ${page} <button class="${look}" onclick="_turned(${page + 1})">Next</button>`;

/** A button that has no handler of its own in the page's text. */
document.addEventListener('click', ({ target }) => {
  const shown = (target as Element).closest('[data-photo]')?.querySelector('b');
  if (shown) pressed.push(`photo ${(shown.textContent = String(Number(shown.textContent) + 1))}`);
});

test.each([
  [
    'takes one row away, not the next one too',
    ['Oak', 'Elm', 'Ash']
      .map((row) => `<p data-row="${row}">${row.padEnd(3)} <button onclick="_took('${row}')">Done</button></p>`)
      .join(''),
    ['took Oak'],
  ],
  [
    'ticks one row off',
    ['Oak', 'Elm', 'Ash'].map((row) => `<p><label><input type="checkbox" onchange="_ticked(this)"> ${row}</label></p>`).join(''),
    ['ticked Oak'],
  ],
  ['presses nothing of the page that it opened', '<p><span onclick="_opened()">Marsvik</span></p>', ['opened']],
  ['shows the photo after the next', '<p data-photo><b>1</b> of 9 <button aria-label="Next"></button></p>', ['photo 2', 'photo 3']],
  ['takes one step of a setup', `<nav>${turning(1, 'primary')}</nav>`, ['page 2']],
  ['turns two pages', `<nav>${turning(1)}</nav>`, ['page 2', 'page 3']],
])('a double click %s', async (_name, page, expected) => {
  pressed.length = 0;
  document.body.innerHTML = page;
  await userEvent.dblClick(document.querySelector('[onclick], [onchange], button')!);
  expect(pressed).toEqual(expected);
});
