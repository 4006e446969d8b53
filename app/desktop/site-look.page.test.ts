import { expect, test } from 'vitest';
import { _zvSiteLookBar, _zvSiteLookCollect } from './site-look-page.ts';

test('colors that a site mixes are told like any others', () => {
  document.body.innerHTML = `<header style="height: 64px; color: oklch(1 0 0); background: color-mix(in oklab, #0b3d5c 90%, transparent)">Marsvik</header>
    <a class="btn" style="display: block; padding: 20px; background: color(srgb 0 0.6 0.4)">Order</a>`;
  const { headerBg, headerText, button } = _zvSiteLookCollect();
  expect(headerBg).toMatch(/^rgba\(1[012], 6[012], 9[123], 0\.9/);
  expect([headerText, button?.bg]).toEqual(['rgba(255, 255, 255, 1)', 'rgba(0, 153, 102, 1)']);
});

test('a site that draws its whole page anew has the bar again, once', async () => {
  const bars = (): number => document.querySelectorAll('#zv-site-look-bar').length;
  _zvSiteLookBar('use', 'cancel');
  document.documentElement.replaceChildren(document.createElement('head'), document.createElement('body'));
  await expect.poll(bars).toBe(1);
  document.body.replaceChildren();
  _zvSiteLookBar('use', 'cancel');
  await new Promise((later) => setTimeout(later, 700));
  expect(bars()).toBe(1);
});
