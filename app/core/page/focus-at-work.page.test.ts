import { userEvent } from 'vitest/browser';
import { expect, test } from 'vitest';
import { atWork } from './at-work.ts';
import './focus-at-work.ts';

const drawn = (): Promise<unknown> => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));

test('a button has the focus again once its work is done, unless the user went on elsewhere', async () => {
  const place = document.createElement('div');
  place.innerHTML = '<button>Test</button><input />';
  document.body.append(place);
  const [button, line] = [place.querySelector('button')!, place.querySelector('input')!];
  const had: (Element | null)[] = [];
  let done = (): void => {};
  button.onclick = () => (done = atWork(button, 'Testing…'));
  for (const goOn of [() => {}, () => line.focus()]) {
    await userEvent.click(button);
    await drawn();
    expect(document.activeElement).toBe(document.body);
    goOn();
    done();
    await drawn();
    had.push(document.activeElement);
    // Whoever uses the mouse sees no ring come up.
    expect(button.matches(':focus-visible')).toBe(false);
  }
  expect(had).toEqual([button, line]);
  place.remove();
});
