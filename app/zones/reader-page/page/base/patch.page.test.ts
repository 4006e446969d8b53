import { expect, test } from 'vitest';
import { html, type Html } from '#core/page/html.ts';
import { choice } from './markup.ts';
import { patch } from './patch.ts';

test('what a reader chose stays chosen when another option comes in before it, until the page means another', () => {
  const box = document.createElement('div');
  const draw = (names: string[], chosen?: string): string => {
    const deals = names.map((name): [string, string] => [name, name]);
    patch(box, html`${choice('deal', 'Deal', deals, chosen)}`);
    return box.querySelector('select')!.value;
  };
  draw(['Renewal', 'Gateway']);
  box.querySelector('select')!.value = 'Gateway';
  expect(draw(['New', 'Renewal', 'Gateway'])).toBe('Gateway');
  expect(draw(['New', 'Gateway', 'Renewal'], 'Renewal')).toBe('Renewal');
  expect(draw(['New', 'Gateway'])).toBe('New');
});

test('a video plays on when the sections around it change places', () => {
  const box = document.createElement('div');
  document.body.append(box);
  const section = (key: string): Html => html`<p data-key="${key}"><iframe srcdoc="${key}"></iframe></p>`;
  const players = (...keys: string[]): (Window | null | undefined)[] => {
    patch(box, html`${keys.map(section)}`);
    return ['a', 'b', 'c'].map((key) => box.querySelector<HTMLIFrameElement>(`[data-key="${key}"] iframe`)?.contentWindow);
  };
  const [a, b, c] = players('a', 'b', 'c');
  expect(players('c', 'b', 'a').map((player, at) => player === [a, b, c][at])).toEqual([true, true, true]);
  box.remove();
});
