import { expect, test } from 'vitest';
import { isLightPage } from './page-skin.ts';

test.each([
  ['rgb(255, 255, 255)', true],
  ['rgb(140, 140, 140)', false],
  ['rgb(141, 141, 141)', true],
  ['rgba(14, 14, 16, 0.9)', false],
  ['rgba(0, 0, 0, 0)', true],
  ['color(srgb 0 0 0)', true],
])('%s is light: %s', (background, light) => expect(isLightPage(background)).toBe(light));

test('the page follows its theme, and is dressed once', async () => {
  const root = document.documentElement;
  const { _zvPageSkin: skin } = await import('./page-skin.ts');
  const light = (): boolean => root.classList.contains('zv-light');
  const turn = (colour: string): void => {
    document.body.style.background = colour;
    root.dataset['theme'] = colour;
  };
  skin.mount();
  expect(document.querySelectorAll('#zvPageSkin')).toHaveLength(1);
  turn('black');
  await expect.poll(light).toBe(false);
  turn('white');
  await expect.poll(light).toBe(true);
});
