import { place } from '#core/page/frame.ts';
import { call, element } from '#core/page/handlers.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { openMenu } from '#core/page/kit/menu.ts';
import { _navItems } from './items.ts';
import { itemLabel } from './names.ts';
import { _navActivate } from './shortcuts.ts';

/** What has no room on a bar waits in a menu at its end. */
function fitBar(bar: HTMLElement, isTooLong: () => boolean): void {
  bar.querySelector('[data-nav-more]')?.remove();
  const entries = [...bar.children] as HTMLElement[];
  for (const entry of entries) entry.hidden = false;
  if (!isTooLong()) return;
  const more = iconButton({ label: 'More pages', icon: 'more', press: call('_navMore', element), more: { 'data-nav-more': true } });
  bar.insertAdjacentHTML('beforeend', more.text);
  while (isTooLong() && entries.length) (entries.pop() as HTMLElement).hidden = true;
}

const leastStatus = 60;

function fitBars(): void {
  const [top, footer, status] = [place('topNav'), place('footerMenu'), document.getElementById('footerStatus')];
  fitBar(top, () => top.scrollWidth > top.clientWidth);
  const foot = footer.closest('.foot');
  if (!foot || !status) return;
  // The footer's pages push the others out of it, the status first.
  fitBar(footer, () => foot.scrollWidth > foot.clientWidth || status.clientWidth < Math.min(status.scrollWidth, leastStatus));
}

export function _navMore(owner: HTMLElement): void {
  const hidden = [...(owner.parentElement?.querySelectorAll<HTMLElement>('.nav-item[hidden]') ?? [])];
  const items = hidden.flatMap(({ dataset }) => _navItems.find(({ id }) => id === dataset['navId']) ?? []);
  openMenu(
    owner,
    items.map((item) => ({ label: itemLabel(item), run: () => _navActivate(item) })),
    'More pages',
  );
}

let isWatched = false;

/** Fits the bars to their new buttons. At the start that waits until the page is laid out, which then happens once. */
export function refitBars(): void {
  if (isWatched) fitBars();
}

export function watchBars(): void {
  const watched = new ResizeObserver(fitBars);
  for (const bar of [place('topNav'), place('footerMenu').closest('.foot')]) if (bar) watched.observe(bar);
  isWatched = true;
}
