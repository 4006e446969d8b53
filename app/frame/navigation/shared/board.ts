import { barOf, hideFlag, isPinned, type Bar, type Mode, type NavItem } from './nav-item.ts';

/** Where a card sits on the board is the state of its item. */
export type Section = 'icons' | 'hidden' | `menu:${Bar}`;

/** Pages that a drop into the tray never hides: without them nobody finds the way back. */
export const NAV_PINNED: ReadonlySet<string> = new Set(['config', 'summary', 'inbox']);

export function sectionOf(item: NavItem, mode: Mode): Section {
  if (item.type === 'divider') return `menu:${barOf(item)}`;
  if (isPinned(item, mode)) return 'icons';
  return item.packHidden || item.hidden || item[hideFlag(mode)] ? 'hidden' : `menu:${barOf(item)}`;
}

/** Brings an item back for good: a pack's stamp doesn't return. */
function release(item: NavItem, mode: Mode): void {
  item[hideFlag(mode)] = false;
  delete item.packHidden;
  item.packShown = true;
}

function land(item: NavItem, section: Section, mode: Mode): void {
  if (section.startsWith('menu:')) item.bar = section.slice(5) as Bar;
  if (item.type === 'divider') return;
  if (section === 'hidden') {
    if (!NAV_PINNED.has(item.id)) item[item.topbar ? hideFlag(mode) : 'hidden'] = true;
    return;
  }
  item.topbar = item.hidden = section === 'icons';
  release(item, mode);
}

/** Moves the item at `from` to `to`, an index of the shortened list, or to the end, and gives it the section's state. */
export function moveTo(items: NavItem[], from: number, section: Section, to: number | null, mode: Mode): void {
  const [item] = items.splice(from, 1);
  if (!item) return;
  items.splice(to ?? items.length, 0, item);
  land(item, section, mode);
}

/** Shows an item of the tray again in one mode, at its place: the row of icons for a pinned one, else its bar. */
export function showAgain(item: NavItem, mode: Mode): void {
  item.hidden = Boolean(item.topbar);
  release(item, mode);
}
