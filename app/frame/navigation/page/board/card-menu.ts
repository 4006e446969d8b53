import { type MenuEntry, openMenu } from '#core/page/kit/menu.ts';
import { type Section, sectionOf } from '../../shared/board.ts';
import { isShortcut } from '../../shared/nav-item.ts';
import { _navItems } from '../items.ts';
import { itemLabel } from '../names.ts';
import { _navShortcutRemove } from '../shortcuts.ts';
import { placed } from './board.ts';
import { _BAR_ORDER, _PLACE_NAMES } from './card.ts';
import { _nmDrag, _nmMode, _nmMoveTo } from './state.ts';

const places: [label: string, section: Section][] = [
  ..._BAR_ORDER.map((bar): [string, Section] => [_PLACE_NAMES[bar], `menu:${bar}`]),
  ['Header icons', 'icons'],
  ['Hidden', 'hidden'],
];

/** The places an item can go to without being dragged. */
export function _nmCardMenu(owner: HTMLElement, index: number): void {
  const item = _navItems[index];
  if (!item) return;
  const here = sectionOf(item, _nmMode);
  const go = (section: Section, to: number | null): void => {
    _nmDrag(here, index);
    _nmMoveTo(section, to);
  };
  const beside = (placed().get(here) ?? []).map((other) => other.index);
  const [up, down] = [beside[beside.indexOf(index) - 1], beside[beside.indexOf(index) + 1]];
  const entries: MenuEntry[] = [
    { label: 'Move up', icon: 'arrowup', disabled: up === undefined, run: () => go(here, up ?? null) },
    { label: 'Move down', icon: 'arrowdown', disabled: down === undefined, run: () => go(here, down ?? null) },
    'line',
    ...places
      .filter(([, section]) => section !== here && (item.type !== 'divider' || section.startsWith('menu:')))
      .map(([label, section]) => ({ label, run: () => go(section, null) })),
  ];
  if (isShortcut(item))
    entries.push('line', { label: 'Remove the shortcut', icon: 'close', danger: true, run: () => _navShortcutRemove(item.id) });
  openMenu(owner, entries, `Move ${itemLabel(item)}`);
}
