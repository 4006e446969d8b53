import { userEvent } from 'vitest/browser';
import { expect, test } from 'vitest';
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { exportMenu, toggleMenu } from './menus.ts';

test('a menu opens on its first entry, and Escape leads back to its button', async () => {
  const press = call('_dialogClose', 0 as never);
  const place = document.body.appendChild(document.createElement('div'));
  place.innerHTML = exportMenu('ways', html`<button type="button">Export</button>`, [
    ['Print', press],
    ['Download', press],
  ]).text;
  place.querySelector('button')!.focus();
  toggleMenu('ways');
  expect(document.activeElement?.textContent).toBe('Print');
  await userEvent.keyboard('{Tab}{Escape}');
  expect([document.activeElement?.textContent, document.getElementById('ways')?.hidden]).toEqual(['Export', true]);
  place.remove();
});
