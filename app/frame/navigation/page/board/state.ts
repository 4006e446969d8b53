import { on } from '#core/page/handlers.ts';
import { moveTo, type Section, showAgain } from '../../shared/board.ts';
import type { Mode } from '../../shared/nav-item.ts';
import { _navItems, saveNavItems } from '../items.ts';

/** The card that is being dragged: its place in the list, and the section it came from. */
export let _nmDragIdx: number | null = null;
export let _nmDragSec: Section | null = null;
/** The mode whose menus the board edits. */
export let _nmMode: Mode = 'work';

export function _nmSetMode(mode: Mode): void {
  _nmMode = mode;
  on.renderNavManager();
}

export function _nmDrag(section: Section | null, index: number | null): void {
  _nmDragSec = section;
  _nmDragIdx = index;
}

/** Every change shows on the bars and on the board at once, and is stored: one that vanished on reload would be worthless. */
export function _nmChanged(): void {
  on.applyNav();
  void saveNavItems();
}

/** What a drop means: the dragged item takes the place, and the state that the section stands for. */
export function _nmMoveTo(section: Section, index: number | null = null): void {
  const [from, origin] = [_nmDragIdx, _nmDragSec];
  if (from === null || (section === origin && index === from)) return;
  _nmDrag(null, null);
  moveTo(_navItems, from, section, index, _nmMode);
  _nmChanged();
}

/** Brings an item of the tray back to its place in the board's mode. */
export function _showIn(index: number): void {
  const item = _navItems[index];
  if (!item) return;
  showAgain(item, _nmMode);
  _nmChanged();
}
