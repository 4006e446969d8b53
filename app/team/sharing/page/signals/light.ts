// Tells without a dialog that something waits: on the home page's mark, and in the footer.
import { ask } from '#core/page/ask.ts';
import { lineText, writeLine } from '#core/page/footer-line.ts';
import { on } from '#core/page/handlers.ts';
import { phrase } from '#core/shared/phrase.ts';
import { shareStatus, unreadUpdates } from '../../shared/received.ts';

declare module '#core/page/handlers.ts' {
  interface Handlers {
    /** Shares wait that the user has not seen. */
    _shareGreen: boolean;
    /** An update of the app is available. */
    _shareRed: boolean;
    _shareCount: number;
    _shareUpdateVersion: string;
    _shareLatest: string;
    _shareEnabled: boolean;
    _shareHasAny: boolean;
  }
}
Object.assign(on, { _shareGreen: false, _shareRed: false, _shareCount: 0, _shareUpdateVersion: '', _shareLatest: '' });

const notice = 'Shared Activity available';
const looks = ['su-unread', 'su-msg', 'su-mail', 'su-update'] as const;
const capped = (count: number): string => (count > 99 ? '99+' : String(count));

function signal(): { look?: (typeof looks)[number]; count?: number; title: string } {
  if (on._shareGreen) return { look: 'su-unread', count: on._shareCount, title: 'New shared items — click to view' };
  const chats = on._chatUnreadRoomCount?.() ?? 0;
  if (chats > 0) return { look: 'su-msg', count: chats, title: `New chat ${chats > 1 ? 'messages' : 'message'} — click to open Chat` };
  if (on._mailNew && on._mailCount > 0)
    return { look: 'su-mail', count: on._mailCount, title: `New email (${on._mailCount}) — click to open Inbox` };
  if (on._shareRed) return { look: 'su-update', title: `Update available${phrase(' (', on._shareUpdateVersion, ')')}` };
  return { title: 'Shared Activities' };
}

function paintLogo({ look, count, title }: ReturnType<typeof signal>): void {
  const logo = document.querySelector<HTMLButtonElement>('#dashHeroLogo');
  const badge = document.getElementById('dashSharedBadge');
  if (!logo) return;
  for (const one of looks) logo.classList.toggle(one, one === look);
  // Its content is no more than a number.
  logo.title = logo.ariaLabel = title;
  logo.disabled = !look;
  if (badge) Object.assign(badge, count === undefined ? { hidden: true } : { hidden: false, textContent: capped(count) });
}

function paintPill(isOn: boolean, count: number): void {
  const pill = document.getElementById('footerSharedDot');
  pill?.classList.toggle('on', isOn);
  pill?.replaceChildren(count > 1 ? `${notice} (${capped(count)})` : notice);
  if (pill) Object.assign(pill, { hidden: !isOn, onclick: _footerShareClick });
}

export function _heroLogoSignal(): void {
  paintLogo(signal());
}

export async function refreshShareStatus(): Promise<void> {
  const status = await ask(shareStatus, {});
  if (!status.ok) return;
  const { green, red, count = 0, updateVersion = '', latestShareAt = '' } = status;
  Object.assign(on, {
    _shareGreen: green,
    _shareRed: red,
    _shareCount: count,
    _shareUpdateVersion: updateVersion,
    _shareLatest: latestShareAt,
  });
  Object.assign(on, { _shareEnabled: status.enabled, _shareHasAny: status.hasAny });
  if (status.enabled) on._chatBadgeStart();
  _heroLogoSignal();
  paintPill(green, count);
  on._footerLogoSignal();
  if (green && ['ready', 'idle', ''].includes(lineText().toLowerCase())) writeLine(notice, '#06b6d4');
  else if (!green && lineText() === notice) writeLine('ready');
}

export async function refreshSharedUpdateCount(): Promise<void> {
  const answer = await ask(unreadUpdates, {});
  if (!answer.ok) return console.warn('[shares] the unread count:', answer.error);
  const { unread = 0 } = answer;
  if (unread > 0) paintLogo({ look: 'su-unread', count: unread, title: 'New shared items — click to view' });
  else if (document.querySelector('#dashHeroLogo.su-unread')) paintLogo({ title: 'Shared Activities' });
  paintPill(unread > 0, unread);
  document.getElementById('sharedUpdatesNavLabel')?.replaceChildren('Shared Activities');
}

export function _footerShareClick(): Promise<void> {
  return on._zvLogoToShare.open();
}

/** Follows what the mark shows, which is what the user pressed. */
export async function _heroLogoClick(): Promise<void> {
  const shows = (look: (typeof looks)[number]): boolean => document.querySelector(`#dashHeroLogo.${look}`) !== null;
  if (shows('su-unread')) await _footerShareClick();
  else if (shows('su-msg')) await on.goPanel('chat');
  // The inbox clears the new mail of its side as it opens, and has both marks repainted.
  else if (shows('su-mail')) await on.goPanel('inbox');
  else if (shows('su-update')) await on.goPanel('shared');
}
