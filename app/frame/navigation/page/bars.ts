import { place } from '#core/page/frame.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { _navGlyph } from '#core/page/icons/glyph.ts';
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

/** Windows too narrow for words beside the page. */
const narrow: MediaQueryList = matchMedia('(max-width: 900px)');
/** And those whose header has no room for its first words beside the find field. */
const tight: MediaQueryList = matchMedia('(max-width: 1040px)');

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
  const iconsOnly = _navIconsOnly || narrow.matches;
  draw(place('topNav'), [...fixedItems(), ...itemsOn('top')], tight.matches);
  draw(place('footerMenu'), itemsOn('footer'), _navIconsOnly, 14);
  refitBars();
  for (const side of ['left', 'right'] as const) {
    const bar = place(`${side}Nav`);
    bar.classList.toggle('icons', iconsOnly);
    draw(bar, itemsOn(side), iconsOnly);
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

for (const width of [narrow, tight]) width.addEventListener('change', () => on.applyNav());
