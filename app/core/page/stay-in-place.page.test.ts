import { userEvent } from 'vitest/browser';
import { expect, test, vi } from 'vitest';
import { openFrame } from './testing.ts';
import './stay-in-place.ts';
import { openDialog } from './kit/dialog.ts';
import { call } from './handlers.ts';
import { html } from './html.ts';
import { showToast } from './toast.ts';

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

test('whoever chose a file, however long that took, goes on with what came in place of the button', async () => {
  const place = document.getElementById('pages') ?? document.body.appendChild(document.createElement('div'));
  place.innerHTML = '<section class="panel active"><button>Choose a file</button><input type="file" hidden /></section>';
  const panel = place.firstElementChild!;
  const [button, chooser] = [panel.querySelector('button')!, panel.querySelector('input')!];
  chooser.addEventListener('click', (press) => press.preventDefault());
  button.addEventListener('click', () => chooser.click());
  chooser.addEventListener('change', () => void (panel.innerHTML = '<select><option>Email</option></select>'));
  vi.useFakeTimers();
  const hasFocus = vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  button.focus();
  button.click();
  vi.advanceTimersByTime(60_000);
  hasFocus.mockRestore();
  vi.useRealTimers();
  chooser.dispatchEvent(new Event('change', { bubbles: true }));
  await expect.poll(() => document.activeElement?.tagName).toBe('SELECT');
  place.replaceChildren();
});

test('a switch that comes back with its other label has the focus again', async () => {
  const place = document.createElement('div');
  const draw = (isOn: boolean): void =>
    void (place.innerHTML = `<button onclick="_hide('a',${isOn})">A</button><button onclick="_hide('b',${isOn})">${isOn ? 'Hide' : 'Show'}</button>`);
  Object.assign(window, { _hide: (_id: string, isOn: boolean) => draw(!isOn) });
  document.body.append(place);
  draw(true);
  place.querySelectorAll('button')[1]?.focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => document.activeElement?.textContent).toBe('Show');
  place.remove();
});

test('whoever is done with a line goes on in the next one, and after the last beside the list', async () => {
  openFrame();
  const place = document.getElementById('pages')!.appendChild(document.createElement('section'));
  place.className = 'panel active';
  let left = ['Dana', 'Felix', 'Rosa'];
  const draw = (): void => {
    const lines = left.map(
      (name) => `<li><button onclick="_open('${name}')">${name}</button><button onclick="_done('${name}')">Done</button></li>`,
    );
    place.innerHTML = `<button>Sort</button><ul>${lines.join('')}</ul>`;
  };
  Object.assign(window, { _done: (name: string) => ((left = left.filter((one) => one !== name)), draw()) });
  draw();
  const focused = (): string | undefined => document.activeElement?.textContent;
  place.querySelectorAll<HTMLElement>('[onclick^=_done]')[1]?.focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe('Rosa');
  await userEvent.keyboard('{Tab}{Enter}');
  await expect.poll(() => [left.length, focused()]).toEqual([1, 'Done']);
  await userEvent.keyboard('{Enter}');
  await expect.poll(focused).toBe('Sort');
});

test('whoever takes something back in a notice goes on there, and not at the button that sends', async () => {
  let rows = ['Pump', 'Valve'];
  const rowsHtml = (): string => rows.map((row) => `<button onclick="_take('${row}')">${row}</button>`).join('');
  const dialog = openDialog({ title: 'Quote', body: html`<p></p>`, actions: html`<button type="button">Send</button>` });
  const draw = (): void => void (dialog.querySelector('p')!.innerHTML = rowsHtml());
  const back = (): void => ((rows = ['Pump', 'Valve']), draw());
  const take = (row: string): void => {
    rows = rows.filter((one) => one !== row);
    draw();
    showToast({ title: 'Taken off', actions: [{ label: 'Undo', js: call('_back' as never) }] });
  };
  Object.assign(window, { _take: take, _back: back });
  draw();
  dialog.querySelector<HTMLElement>('p button')!.focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => document.activeElement?.textContent).toBe('Valve');
  await userEvent.keyboard('{Tab}{Tab}');
  expect(document.activeElement?.textContent).toBe('Undo');
  await userEvent.keyboard('{Enter}');
  await expect.poll(() => document.activeElement?.textContent).toBe('Valve');
  dialog.close();
});
