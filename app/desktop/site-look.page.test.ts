import { expect, test } from 'vitest';
import { _zvSiteLookCollect } from './site-look-page.ts';

test('colors that a site mixes are told like any others', () => {
  document.body.innerHTML = `<header style="height: 64px; color: oklch(1 0 0); background: color-mix(in oklab, #0b3d5c 90%, transparent)">Marsvik</header>
    <a class="btn" style="display: block; padding: 20px; background: color(srgb 0 0.6 0.4)">Order</a>`;
  const { headerBg, headerText, button } = _zvSiteLookCollect();
  expect(headerBg).toMatch(/^rgba\(1[012], 6[012], 9[123], 0\.9/);
  expect([headerText, button?.bg]).toEqual(['rgba(255, 255, 255, 1)', 'rgba(0, 153, 102, 1)']);
});
