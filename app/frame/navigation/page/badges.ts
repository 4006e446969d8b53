import { on } from '#core/page/handlers.ts';
import { badge } from '#core/page/kit/marks.ts';
import { grouped } from '#core/shared/counted.ts';

const counts = new Map<string, number>();

/** Shows beside a page's name in the menus how many things wait on it. */
export function _navSetCount(panel: string, count: number): void {
  if (count === (counts.get(panel) ?? 0)) return;
  counts.set(panel, count);
  on.renderHomeNav();
}

/** The number of shared rooms with unread messages as a badge, or a page's own count. */
function unreadBadge(panel: string): Element | null {
  const isOfRooms = panel === 'shared-accounts' || panel === 'chat';
  const unread = (isOfRooms ? on._chatUnreadRoomCount?.() : counts.get(panel)) ?? 0;
  const holder = document.createElement('template');
  holder.innerHTML = badge(unread, isOfRooms).text;
  const made = holder.content.firstElementChild;
  if (made) made.textContent = grouped(unread);
  made?.classList.toggle('chatNavBadge', isOfRooms);
  return made;
}

export function _navAttachBadge(label: Element, panel: string): void {
  const made = unreadBadge(panel);
  if (made) label.append(made);
}

/** The same at the corner of a button that shows its icon alone. */
export function _navAttachIconBadge(button: HTMLElement, panel: string): void {
  const made = unreadBadge(panel);
  if (!made) return;
  made.classList.add('corner');
  button.append(made);
}
