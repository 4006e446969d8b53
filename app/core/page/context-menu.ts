/** The one menu of the right button. Features add their entries, and it is drawn once, in its order. */
import { openMenu, type MenuEntry, type MenuItem } from './kit/menu.ts';

export interface Pressed {
  target: Element;
  /** The text that is selected in the page. */
  selection: string;
  /** The addresses of the picture and of the link that were pressed, within a text that offers its own menu for them. */
  picture?: string | undefined;
  link?: string | undefined;
}
/** The groups of what is offered for a selected text; those below are of the thing that was pressed. */
export const selectionGroups = { lead: 100, copy: 110, file: 120, keep: 130, packs: 140 } as const;

export interface ContextItem extends MenuItem {
  /** Lower groups stand first, with a line between two. */
  group: number;
  /** Its place in the group; of two equal ones, the one that was offered first. */
  order?: number;
  /** Stands above the item. */
  heading?: string;
}

const offers: ((pressed: Pressed) => ContextItem[])[] = [];

/** `offer` is asked at each press, and gives nothing where it has nothing to add. */
export function addToContextMenu(offer: (pressed: Pressed) => ContextItem[]): void {
  offers.push(offer);
}

const stillTurningMs = 180;

/** What the menu is of would move away from under it. A wheel that still turns as the menu opens doesn't count. */
function closeOnWheel(menu: HTMLElement): void {
  const closed = new AbortController();
  menu.addEventListener('toggle', ({ newState }) => newState === 'closed' && closed.abort());
  const turned = ({ target }: Event): void => void ((target as Element).closest('.menu') ?? _zvCtxClose());
  setTimeout(() => addEventListener('wheel', turned, { capture: true, passive: true, signal: closed.signal }), stillTurningMs);
}

/** Opens the menu at a point; false where no feature has anything to offer. */
export function openContextMenu(at: { clientX: number; clientY: number }, pressed: Pressed): boolean {
  const items = offers.flatMap((offer) => offer(pressed)).toSorted((a, b) => a.group - b.group || (a.order ?? 0) - (b.order ?? 0));
  if (!items.length) return false;
  _zvCtxClose();
  const entries = items.flatMap(({ heading, ...item }, place): MenuEntry[] => {
    const line = place > 0 && items[place - 1]?.group !== item.group;
    return [...(line ? ['line' as const] : []), ...(heading ? [{ heading }] : []), item];
  });
  const menu = openMenu(at, entries);
  menu.id = 'zvCtxMenu';
  closeOnWheel(menu);
  return true;
}

export function _zvCtxClose(): void {
  const menu = document.getElementById('zvCtxMenu');
  menu?.removeAttribute('id');
  menu?.hidePopover();
}

/** What the system's own menu serves better; a text with `data-own-menu` has a use for its links and pictures. */
const isTyped = 'input, textarea, select, [contenteditable]';
const isElsewhere = `${isTyped}, :not([data-own-menu] *):is(a[href], img, video)`;

/** What was pressed at a place, in the page or within a frame. */
export function pressedAt(target: Element, selection: Selection | null): Pressed {
  return {
    target,
    selection: String(selection ?? ''),
    picture: target.closest('img')?.src || undefined,
    link: target.closest<HTMLAnchorElement>('a[href]')?.href || undefined,
  };
}

/** The key for the menu presses a whole list: what is meant is the row that the keyboard is in. */
function currentRow(list: Element): Element | null {
  const row = document.getElementById(list.getAttribute('aria-activedescendant') ?? '');
  return row?.querySelector(':scope > [role=gridcell] > *') ?? row;
}

// On the window, for a menu of the place itself comes first.
window.addEventListener('contextmenu', (press) => {
  const { target } = press;
  if (press.defaultPrevented || !(target instanceof Element) || target.closest(isElsewhere)) return;
  const row = press.button < 0 ? currentRow(target) : null;
  const { left, bottom } = row?.getBoundingClientRect() ?? { left: press.clientX, bottom: press.clientY };
  if (openContextMenu({ clientX: left, clientY: bottom }, pressedAt(row ?? target, getSelection()))) press.preventDefault();
});
