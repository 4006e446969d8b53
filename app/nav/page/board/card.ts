import { call, element, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/icons/icon.ts';
import { _navGlyph } from '#core/page/icons/glyph.ts';
import { _navIconKey, _navIconKeys } from '#core/page/icons/stored.ts';
import { openFloat } from '#core/page/kit/float.ts';
import { type MenuEntry, openMenu } from '#core/page/kit/menu.ts';
import { type Section, sectionOf } from '../../shared/board.ts';
import { type Bar, barOf, isShortcut, type NavItem } from '../../shared/nav-item.ts';
import { _navItems } from '../items.ts';
import { _navShortcutRemove } from '../shortcuts.ts';
import { _nmChanged, _nmDrag, _nmMode, _nmMoveTo } from './state.ts';

export const _BAR_ORDER: readonly Bar[] = ['left', 'right', 'top', 'footer'];
export const _PLACE_NAMES: Record<Bar, string> = { top: 'Top bar', footer: 'Footer', left: 'Left side', right: 'Right side' };

/** What makes a card one that is dragged, and a place to drop others at. */
export function _nmRowBase(section: Section, index: number, classes: string): Record<string, unknown> {
  return { class: classes, draggable: 'true', 'data-nm-sec': section, 'data-nm-idx': index };
}

export function _nmCard(section: Section, index: number, item: NavItem, compact = false): Html {
  const name = item.label || item.id;
  const grip = html`<button type="button" class="nm-grip" title="Drag to move, press for a menu" aria-label="Move ${name}" onclick="${call('_nmCardMenu', element, index)}">${icon('grip', 's')}</button>`;
  if (item.type === 'divider') return html`<div${attributes(_nmRowBase(section, index, 'nm-card'))}>${grip}<hr class="grow" />${_nmBarSel(index, item)}</div>`;
  const label = { type: 'text', class: 'grow', value: name, 'aria-label': `Name of ${name}`, oninput: call('_nmRename', index, value), onchange: call('_nmChanged') };
  return html`<div${attributes(_nmRowBase(section, index, compact ? 'nm-card compact' : 'nm-card'))}>${grip}${_nmIconCtl(index, item)}<input${attributes(label)} />${!compact && _nmBarSel(index, item)}</div>`;
}

export function _nmIconCtl(index: number, item: NavItem): Html {
  const tip = 'Choose this item’s icon (used wherever icons render)';
  return html`<button type="button" class="nm-icon" title="${tip}" aria-label="Icon of ${item.label || item.id}" onclick="${call('_nmPickIcon', element, index)}">${_navGlyph(item, 14)}${icon('down', 'xs')}</button>`;
}

export function _nmBarSel(index: number, item: NavItem): Html {
  const option = (bar: Bar): Html => html`<option${attributes({ value: bar, selected: bar === barOf(item) })}>${_PLACE_NAMES[bar]}</option>`;
  return html`<select title="Which bar this item lives on" aria-label="Bar of ${item.label || item.id}" onchange="${call('_nmSetBar', index, value)}">${_BAR_ORDER.map(option)}</select>${icon('down', 'xs')}`;
}

export function _nmRename(index: number, label: string): void {
  const item = _navItems[index];
  if (item) item.label = label;
}

export function _nmSetBar(index: number, bar: string): void {
  const item = _navItems[index];
  if (!item) return;
  item.bar = bar as Bar;
  _nmChanged();
}

export function _nmPickIcon(owner: HTMLElement, index: number): void {
  const item = _navItems[index];
  if (!item || owner.ariaExpanded === 'true') return;
  const swatch = (key: IconKey): Html =>
    html`<button${attributes({ type: 'button', class: 'swatch-icon', title: key, 'aria-label': key, 'aria-pressed': String(key === _navIconKey(item)), onclick: call('_nmSetIcon', index, key) })}>${icon(key, 17)}</button>`;
  openFloat(owner, { content: html`<div class="nm-icons">${_navIconKeys().map(swatch)}</div>`, label: 'Icons' });
}

export function _nmSetIcon(index: number, key: IconKey): void {
  const item = _navItems[index];
  if (!item) return;
  item.icon = key;
  for (const open of document.querySelectorAll<HTMLElement>('.pop:popover-open')) open.hidePopover();
  _nmChanged();
}

/** The places an item can go to without being dragged. */
export function _nmCardMenu(owner: HTMLElement, index: number): void {
  const item = _navItems[index];
  if (!item) return;
  const here = sectionOf(item, _nmMode);
  const go = (section: Section, to: number | null): void => {
    _nmDrag(here, index);
    _nmMoveTo(section, to);
  };
  const beside = _navItems.flatMap((other, at) => (sectionOf(other, _nmMode) === here ? [at] : []));
  const [up, down] = [beside[beside.indexOf(index) - 1], beside[beside.indexOf(index) + 1]];
  const places: [string, Section][] = [..._BAR_ORDER.map((bar): [string, Section] => [_PLACE_NAMES[bar], `menu:${bar}`]), ['Header icons', 'icons'], ['Hidden', 'hidden']];
  const entries: MenuEntry[] = [
    { label: 'Move up', icon: 'arrowup', disabled: up === undefined, run: () => go(here, up ?? null) },
    { label: 'Move down', icon: 'arrowdown', disabled: down === undefined, run: () => go(here, down ?? null) },
    'line',
    ...places.filter(([, section]) => section !== here && (item.type !== 'divider' || section.startsWith('menu:'))).map(([label, section]) => ({ label, run: () => go(section, null) })),
  ];
  if (isShortcut(item)) entries.push('line', { label: 'Remove the shortcut', icon: 'close', danger: true, run: () => _navShortcutRemove(item.id) });
  openMenu(owner, entries, `Move ${item.label || item.id}`);
}
