/** The one menu of the right button. Features add their entries, and it is drawn once, in its order. */
import { openMenu, type MenuItem } from './kit/menu.ts';

/** What was pressed. */
export interface Pressed {
  target: Element;
  /** The text that is selected in the page. */
  selection: string;
}
export interface ContextItem extends MenuItem {
  /** Lower groups stand first, with a line between two. */
  group: number;
  /** Its place in the group; of two equal ones, the one that was offered first. */
  order?: number;
}

const offers: ((pressed: Pressed) => ContextItem[])[] = [];

/** `offer` is asked at each press, and gives nothing where it has nothing to add. */
export function addToContextMenu(offer: (pressed: Pressed) => ContextItem[]): void {
  offers.push(offer);
}

/** Opens the menu at a point; false where no feature has anything to offer. */
export function openContextMenu(at: { clientX: number; clientY: number }, pressed: Pressed): boolean {
  const items = offers.flatMap((offer) => offer(pressed)).toSorted((a, b) => a.group - b.group || (a.order ?? 0) - (b.order ?? 0));
  if (!items.length) return false;
  _zvCtxClose();
  const entries = items.flatMap((item, place) => (place && items[place - 1]?.group !== item.group ? ['line' as const, item] : [item]));
  openMenu(at, entries).id = 'zvCtxMenu';
  return true;
}

export function _zvCtxClose(): void {
  const menu = document.getElementById('zvCtxMenu');
  menu?.removeAttribute('id');
  menu?.hidePopover();
}

/** What the system's own menu serves better. */
const isElsewhere = 'input, textarea, select, [contenteditable], a[href], img, video';

// On the window, for a menu of the place itself comes first.
window.addEventListener('contextmenu', (press) => {
  const { target } = press;
  if (press.defaultPrevented || !(target instanceof Element) || target.closest(isElsewhere)) return;
  if (openContextMenu(press, { target, selection: String(getSelection() ?? '') })) press.preventDefault();
});
