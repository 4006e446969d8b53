import { expect, test } from 'vitest';
import { sizeWithPage } from './scroll-region.ts';

test('a list that comes back into sight is as tall as its page has room for by then', async () => {
  const page = document.createElement('section');
  page.innerHTML = '<div style="height: 300px"></div><div class="record-grid"><div class="et"><p style="height: 9000px"></p></div></div>';
  document.body.append(page);
  const region = page.querySelector<HTMLElement>('.et')!;
  const height = (): number => Number.parseFloat(region.style.maxHeight);
  sizeWithPage(region.parentElement!);
  const before = height();
  page.hidden = true;
  page.querySelector('div')!.style.height = '100px';
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)));
  page.hidden = false;
  await expect.poll(() => height() - before).toBe(200);
  page.remove();
});
