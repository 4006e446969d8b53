import { expect, test } from 'vitest';
import { html } from '#core/page/html.ts';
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
