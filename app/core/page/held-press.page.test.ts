import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import './held-press.ts';
import { showConfirm } from './questions.ts';

test('a button that is drawn anew while it is held down is pressed, and no other that came into its place', async () => {
  const place = document.createElement('div');
  const pressed: string[] = [];
  const draw = (...rows: string[]): void => {
    place.innerHTML = rows.map((row, at) => `<p>${row} <button aria-label="Remove ${at}"></button></p>`).join('');
    for (const button of place.querySelectorAll('button')) button.onclick = () => pressed.push(button.parentElement!.textContent.trim());
  };
  const point = (type: string): unknown => place.querySelector('button')!.dispatchEvent(new PointerEvent(type, { bubbles: true }));
  const hold = async (...after: string[]): Promise<void> => {
    point('pointerdown');
    draw(...after);
    point('pointerup');
    await new Promise((done) => setTimeout(done, 5));
  };
  document.body.append(place);
  draw('Oak', 'Elm');
  await hold('Oak', 'Elm');
  expect(pressed).toEqual(['Oak']);
  await hold('Ash', 'Oak', 'Elm');
  expect(pressed).toEqual(['Oak']);
  // One that still stands is clicked by the browser.
  point('pointerdown');
  point('pointerup');
  await new Promise((done) => setTimeout(done, 5));
  expect(pressed).toEqual(['Oak']);
  place.remove();
});

test('a button that a new drawing moves from under the mouse is pressed, unless the mouse left it', async () => {
  const place = document.createElement('div');
  const pressed: string[] = [];
  const draw = (more: string): void => {
    place.innerHTML = `${more}<nav><button>Continue</button></nav>`;
    place.querySelector('nav button')!.addEventListener('click', () => pressed.push(`Continue after ${more}`));
  };
  document.body.append(place);
  for (const [more, clientX] of [['<button>Check</button>', 2] as const, ['<p>Far</p>', 80] as const]) {
    draw('');
    place.querySelector('button')!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    draw(more);
    place.firstElementChild!.dispatchEvent(new PointerEvent('pointerup', { bubbles: true, clientX }));
    await new Promise((done) => setTimeout(done, 5));
  }
  expect(pressed).toEqual(['Continue after <button>Check</button>']);
  place.remove();
});

test('a row that came under the mouse after the press is not dragged in place of the one that was meant', () => {
  const place = document.createElement('div');
  const dragged: string[] = [];
  vi.stubGlobal('_drag', (row: string) => dragged.push(row));
  const draw = (row: string): void => void (place.innerHTML = `<p draggable="true" ondragstart="_drag('${row}')">${row}</p>`);
  document.body.append(place);
  for (const after of ['Oak', 'Elm']) {
    draw('Oak');
    place.firstElementChild!.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    draw(after);
    place.firstElementChild!.dispatchEvent(new DragEvent('dragstart', { bubbles: true, cancelable: true }));
  }
  expect(dragged).toEqual(['Oak']);
  place.remove();
  vi.unstubAllGlobals();
});

test('Enter pressed twice answers no question that the first press asked, and opens nothing again that it closed', async () => {
  const done = vi.fn();
  const opener = document.createElement('button');
  opener.textContent = 'Delete';
  opener.onclick = async () => done((await showConfirm('Delete Oak?')) ? 'deleted' : 'kept');
  document.body.append(opener);
  opener.focus();
  await userEvent.keyboard('{Enter}{Enter}');
  const question = document.querySelector<HTMLDialogElement>('#confirmModal')!;
  expect(question.open).toBe(true);
  await new Promise((later) => setTimeout(later, 450));
  await userEvent.keyboard('{Enter}{Enter}');
  await vi.waitFor(() => expect(done.mock.calls).toEqual([['deleted']]));
  expect([document.activeElement, document.querySelector('#confirmModal')]).toEqual([opener, null]);
  opener.remove();
});
