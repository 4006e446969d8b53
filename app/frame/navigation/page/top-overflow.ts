import { place } from '#core/page/frame.ts';
import { call, element } from '#core/page/handlers.ts';
import { iconButton } from '#core/page/kit/button.ts';
import { openMenu } from '#core/page/kit/menu.ts';
import { _navItems } from './items.ts';
import { _navActivate } from './shortcuts.ts';

function hiddenIds(): (string | undefined)[] {
  return [...place('topNav').querySelectorAll<HTMLElement>('.nav-item[hidden]')].map((button) => button.dataset['navId']);
}

/** What has no room on the top bar waits in a menu at its end. */
export function fitTopBar(): void {
  const bar = place('topNav');
  bar.querySelector('#navMore')?.remove();
  const buttons = [...bar.querySelectorAll<HTMLElement>('.nav-item')];
  for (const button of buttons) button.hidden = false;
  const tooLong = (): boolean => bar.scrollWidth > bar.clientWidth;
  if (!tooLong()) return;
  const more = iconButton({ label: 'More pages', icon: 'more', press: call('_navMore', element), more: { id: 'navMore' } });
  bar.insertAdjacentHTML('beforeend', more.text);
  while (tooLong() && buttons.length) (buttons.pop() as HTMLElement).hidden = true;
}

export function _navMore(owner: HTMLElement): void {
  const items = hiddenIds().flatMap((id) => _navItems.find((item) => item.id === id) ?? []);
  openMenu(
    owner,
    items.map((item) => ({ label: item.label || item.id, run: () => _navActivate(item) })),
    'More pages',
  );
}

let isWatched = false;

/** Fits the bar to its new buttons. At the start that waits until the page is laid out, which then happens once. */
export function refitTopBar(): void {
  if (isWatched) fitTopBar();
}

export function watchTopBar(): void {
  new ResizeObserver(fitTopBar).observe(place('topNav'));
  isWatched = true;
}
