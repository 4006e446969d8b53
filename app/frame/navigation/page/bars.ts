import { place } from '#core/page/frame.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { _navGlyph } from '#core/page/icons/glyph.ts';
import { _zvZfix } from '#core/page/page-zoom.ts';
import { panelOf } from '#core/page/panels.ts';
import { _navResolvePanelId } from '../shared/default-items.ts';
import { _navFixedTop, type Bar, barOf, isPinned, isShortcut, type Mode, type NavItem } from '../shared/nav-item.ts';
import { _navAttachBadge, _navAttachIconBadge } from './badges.ts';
import { _zvNavBarDragProps } from './bar-drag.ts';
import { refitBars } from './bar-overflow.ts';
import { _navIconsOnly, _navItemHidden, _navItems } from './items.ts';
import { _zvUiMode, hasPage } from './mode.ts';
import { itemLabel } from './names.ts';
import { markPage } from './travel.ts';

/** Up to this width there is no room for words beside the page. */
const narrow = 900;
/** And up to this one the header has none for its first words beside the find field. */
const tight = 1040;

/** A larger font size leaves the page less room in the same window. */
const hasAtMost = (width: number): boolean => _zvZfix(innerWidth) <= width;

/** Whether an item leads anywhere: a page that isn't there, or not yet, gets no button. */
export function leads(item: NavItem): boolean {
  return isShortcut(item) || panelOf(_navResolvePanelId(item.id)) !== undefined;
}

/** Whether a mode has the page of an item: a press would end on the mode's own first page otherwise. */
export function isOfMode(item: NavItem, mode: Mode = _zvUiMode()): boolean {
  return isShortcut(item) || hasPage(_navResolvePanelId(item.id), mode);
}

/** What a bar shows: lines stand between two groups alone. */
function itemsOn(bar: Bar): NavItem[] {
  const isLine = (item: NavItem | undefined): boolean => item?.type === 'divider';
  const shown = _navItems.filter(
    (item) => barOf(item) === bar && !_navItemHidden(item) && (isLine(item) || (leads(item) && isOfMode(item))),
  );
  const first = shown.findIndex((item) => !isLine(item));
  return shown.filter((item, at) => !isLine(item) || (at > first && first >= 0 && at + 1 < shown.length && !isLine(shown[at + 1])));
}

/** The header's own pages. */
const fixedItems = (): NavItem[] => _navItems.filter((item) => _navFixedTop(item.id) && leads(item));

const pinnedItems = (): NavItem[] => _navItems.filter((item) => isPinned(item, _zvUiMode()) && leads(item) && isOfMode(item));

/** Those beside which an item is drawn, in their order, and itself. */
export function rowWith(item: NavItem): NavItem[] {
  return [fixedItems(), pinnedItems(), itemsOn(barOf(item))].find((row) => row.includes(item)) ?? [];
}

function navButton(item: NavItem, iconsOnly: boolean, size: number): Html {
  if (item.type === 'divider') return html`<hr />`;
  const label = itemLabel(item);
  const own = {
    type: 'button',
    class: 'nav nav-item',
    title: iconsOnly && label,
    'aria-label': iconsOnly && label,
    'data-nav-id': item.id,
    'data-panel': !isShortcut(item) && _navResolvePanelId(item.id),
    onclick: call('_navActivate', item),
  };
  return html`<button${attributes(own)}>${_navGlyph(item, size)}${!iconsOnly && html`<span class="nav-label cut" data-words="${label}">${label}</span>`}</button>`;
}

function draw(into: HTMLElement, items: NavItem[], iconsOnly = false, size = 16): void {
  const focused = into.contains(document.activeElement) ? (document.activeElement as HTMLElement).dataset['navId'] : undefined;
  into.innerHTML = html`${items.map((item) => navButton(item, iconsOnly, size))}`.text;
  for (const button of into.querySelectorAll<HTMLElement>('.nav-item')) {
    const id = button.dataset['navId'] ?? '';
    _zvNavBarDragProps(button, id);
    if (iconsOnly) _navAttachIconBadge(button, id);
    else _navAttachBadge(button, id);
    if (id === focused) button.focus();
  }
}

/** The menus of the four bars. The header names its own two pages before those that the user put there. */
export function renderHomeNav(): void {
  const iconsOnly = _navIconsOnly || hasAtMost(narrow);
  draw(place('topNav'), [...fixedItems(), ...itemsOn('top')], hasAtMost(tight));
  draw(place('footerMenu'), itemsOn('footer'), _navIconsOnly, 14);
  refitBars();
  for (const side of ['left', 'right'] as const) {
    const bar = place(`${side}Nav`);
    bar.classList.toggle('icons', iconsOnly);
    draw(bar, itemsOn(side), iconsOnly);
    bar.removeAttribute('aria-busy');
  }
  markPage();
}

/** The header's row of pinned icons. */
export function _renderTopbarIcons(): void {
  draw(place('topIcons'), pinnedItems(), true);
  markPage();
}

export function applyNav(): void {
  renderHomeNav();
  _renderTopbarIcons();
}

/** Draws the menus anew when the window or the font size gives them or takes the room for words. */
export function watchRoom(): void {
  const room = (): string => [narrow, tight].map(hasAtMost).join();
  let drawnFor = room();
  const follow = new ResizeObserver(() => {
    if (room() === drawnFor) return;
    drawnFor = room();
    on.applyNav();
  });
  // What it draws doesn't change the size of the whole.
  follow.observe(document.body);
}
