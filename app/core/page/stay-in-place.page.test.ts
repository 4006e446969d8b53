import { userEvent } from 'vitest/browser';
import { expect, test } from 'vitest';
import './stay-in-place.ts';

test('a press by keyboard keeps its place, though the button is disabled and then drawn anew', async () => {
  const place = document.createElement('div');
  const draw = (count: number): void =>
    void (place.innerHTML = `<button aria-label="Before"></button><button aria-label="More">${count}</button>`);
  document.body.append(place);
  draw(0);
  place.addEventListener('click', ({ target }) => {
    (target as HTMLButtonElement).disabled = true;
    setTimeout(draw, 100, 1);
  });
  place.querySelector<HTMLElement>('[aria-label=More]')?.focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => document.activeElement?.textContent).toBe('1');
  place.remove();
});
