import { call, element, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/icons/icon.ts';
import { _navGlyph } from '#core/page/icons/glyph.ts';
import { _navIconKey, _navIconKeys } from '#core/page/icons/stored.ts';
import { openFloat } from '#core/page/kit/float.ts';
import type { Section } from '../../shared/board.ts';
import { type Bar, barOf, type NavItem } from '../../shared/nav-item.ts';
import { _navItems } from '../items.ts';
import { itemLabel } from '../names.ts';
import { _nmChanged } from './state.ts';

export const _BAR_ORDER: readonly Bar[] = ['left', 'right', 'top', 'footer'];
export const _PLACE_NAMES: Record<Bar, string> = { top: 'Top bar', footer: 'Footer', left: 'Left side', right: 'Right side' };

/** What makes a card one that is dragged, and a place to drop others at. */
export function _nmRowBase(section: Section, index: number, classes: string): Record<string, unknown> {
  return { class: classes, draggable: 'true', 'data-nm-sec': section, 'data-nm-idx': index };
}

export function _nmCard(section: Section, index: number, item: NavItem, compact = false): Html {
  const name = itemLabel(item);
  const line = item.type === 'divider';
  const label = { type: 'text', class: 'grow', value: name, 'aria-label': `Name of ${name}` };
  const typed = { ...label, oninput: call('_nmRename', index, value), onchange: call('_nmChanged') };
  return html`<div${attributes(_nmRowBase(section, index, compact ? 'nm-card compact' : 'nm-card'))}>
    ${grip(index, name)}
    ${line ? html`<hr class="grow" />` : html`${_nmIconCtl(index, item)}<input${attributes(typed)} />`}
    ${!compact && _nmBarSel(index, item)}
  </div>`;
}

function grip(index: number, name: string): Html {
  const own = { type: 'button', class: 'nm-grip', title: 'Drag to move, press for a menu', 'aria-label': `Move ${name}` };
  return html`<button${attributes({ ...own, onclick: call('_nmCardMenu', element, index) })}>${icon('grip', 's')}</button>`;
}

export function _nmIconCtl(index: number, item: NavItem): Html {
  const title = 'Choose this item’s icon (used wherever icons render)';
  const own = { type: 'button', class: 'nm-icon', title, 'aria-label': `Icon of ${itemLabel(item)}` };
  return html`<button${attributes({ ...own, onclick: call('_nmPickIcon', element, index) })}>
    ${_navGlyph(item, 14)}${icon('down', 'xs')}
  </button>`;
}

export function _nmBarSel(index: number, item: NavItem): Html {
  const option = (bar: Bar): Html =>
    html`<option${attributes({ value: bar, selected: bar === barOf(item) })}>${_PLACE_NAMES[bar]}</option>`;
  const own = {
    title: 'Which bar this item lives on',
    'aria-label': `Bar of ${itemLabel(item)}`,
    onchange: call('_nmSetBar', index, value),
  };
  return html`<select${attributes(own)}>${_BAR_ORDER.map(option)}</select>${icon('down', 'xs')}`;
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
  const chosen = _navIconKey(item);
  const swatch = (key: IconKey): Html => {
    const own = { type: 'button', class: 'swatch-icon', title: key, 'aria-label': key, 'aria-pressed': String(key === chosen) };
    return html`<button${attributes({ ...own, onclick: call('_nmSetIcon', index, key) })}>${icon(key, 17)}</button>`;
  };
  openFloat(owner, { content: html`<div class="nm-icons">${_navIconKeys().map(swatch)}</div>`, label: 'Icons' });
}

export function _nmSetIcon(index: number, key: IconKey): void {
  const item = _navItems[index];
  if (!item) return;
  item.icon = key;
  for (const open of document.querySelectorAll<HTMLElement>('.pop:popover-open')) open.hidePopover();
  _nmChanged();
}
