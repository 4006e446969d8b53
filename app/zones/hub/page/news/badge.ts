import { html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';

/** The numbers that the Shares button of the menus carries. */
export const waiting = { unanswered: 0, newCount: 0 };

/** A question waits for the user and gets its number; all other news is a quiet dot. */
export function _roomBadgePaint(): void {
  for (const button of document.querySelectorAll<HTMLElement>('.nav-item[data-panel="shared-accounts"]')) {
    button.querySelector('.room-news')?.remove();
    const { unanswered, newCount } = waiting;
    button.classList.toggle('has-news', unanswered > 0 || newCount > 0);
    if (!unanswered && !newCount) continue;
    const title = unanswered
      ? `${counted(unanswered, 'question')} waiting on an answer in a zone`
      : `${counted(newCount, 'new thing')} in your zones`;
    const kind = unanswered ? 'room-news count' : 'room-news dot';
    button.insertAdjacentHTML('beforeend', html`<b class="${kind}" title="${title}">${unanswered || ''}</b>`.text);
  }
}
