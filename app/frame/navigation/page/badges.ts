import { badge } from '#core/page/kit/marks.ts';
import { neighbours } from './neighbours.ts';

/** The number of shared rooms with unread messages, as a badge; nothing for any page but theirs. */
function unreadBadge(panel: string): Element | null {
  const unread = panel === 'shared-accounts' ? (neighbours._chatUnreadRoomCount?.() ?? 0) : 0;
  const holder = document.createElement('template');
  holder.innerHTML = badge(unread, true).text;
  const made = holder.content.firstElementChild;
  if (made) Object.assign(made, { className: `${made.className} chatNavBadge`, textContent: unread });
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
