import { expect, test, vi } from 'vitest';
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
  /** Whether the key goes through to the button that has the focus. */
  const enter = (): boolean =>
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true }));
  const opener = document.createElement('button');
  opener.textContent = 'Delete';
  document.body.append(opener);
  opener.focus();
  const first = enter();
  const asked = showConfirm('Delete Oak?');
  expect([first, enter(), enter()]).toEqual([true, false, false]);
  await new Promise((later) => setTimeout(later, 450));
  const read = enter();
  document.querySelector<HTMLDialogElement>('#confirmModal')!.close('ok');
  expect([read, document.activeElement, enter(), await asked]).toEqual([true, opener, false, true]);
  opener.remove();
});

test('Enter that is held down presses once, and goes on only where lines are written', () => {
  const goesOn = (name: string, ctrlKey = false): boolean => {
    const target = document.body.appendChild(document.createElement(name));
    const [, again] = [false, true].map((repeat) =>
      target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', repeat, ctrlKey, bubbles: true, cancelable: true })),
    );
    target.remove();
    return again!;
  };
  expect([goesOn('button'), goesOn('input'), goesOn('textarea'), goesOn('textarea', true)]).toEqual([false, false, true, false]);
});

test('whoever has just sent something by Ctrl and Enter may press the next button at once', () => {
  const enter = (target: Element, ctrlKey = false): boolean =>
    target.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey, bubbles: true, cancelable: true }));
  const [field, next] = [document.createElement('textarea'), document.createElement('button')];
  next.textContent = 'Forward';
  document.body.append(field, next);
  expect([enter(field, true), enter(next)]).toEqual([true, true]);
  field.remove();
  next.remove();
});
