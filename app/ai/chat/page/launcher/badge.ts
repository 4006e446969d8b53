import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import type { NewsItem } from '../../shared/news.ts';
import { _zvNotifyColor, _zvNotifyTop, waitingKind } from './kinds.ts';

const quietTitle = 'Ask zovira about this page — or anything else';
const mostNews = 30;
/** What the launcher rang for last. */
let rungFor = 0;

/** Paints what waits onto the launcher: the count, the colour of the leading kind, and the words. */
export function _zvChatBadgeRender(): void {
  const launcher = document.getElementById('zvChatLaunch');
  const dot = document.getElementById('zvChatDot');
  if (!launcher || !dot) return;
  const { unread, msgUnread: people } = on._ZV_CHAT;
  const count = unread + people;
  dot.hidden = !count;
  dot.textContent = count > 9 ? '9+' : String(count);
  launcher.ariaLabel = count ? `Ask zovira, ${dot.textContent} new` : 'Ask zovira';
  // The glow breathes for a while after each arrival; only an animation that was gone in between begins again.
  if (count > rungFor) {
    launcher.classList.remove('ringing');
    void launcher.offsetWidth;
  }
  launcher.classList.toggle('ringing', count > 0);
  rungFor = count;
  if (!count) {
    launcher.title = quietTitle;
    return;
  }
  on._zvChatGlowCss();
  const top = _zvNotifyTop();
  const leading = people && (!top || top.k === 'reply') ? waitingKind('msg', people) : top;
  launcher.style.setProperty('--zv-nc', leading?.color ?? _zvNotifyColor('reply'));
  const kind = leading && leading.k !== 'reply' && leading.label;
  const parts = [kind, people && counted(people, 'message'), unread && counted(unread, 'update')].filter(Boolean);
  launcher.title = `${parts.join(' · ')} — click to see what happened`;
}

/** Rings the launcher for `count` arrivals; the open dock shows the news and counts nothing. */
export function _zvChatNotify(count = 1, news?: NewsItem[]): void {
  const chat = on._ZV_CHAT;
  if (news) {
    chat.news = [...chat.news, ...news].slice(-mostNews);
    if (chat.open) on._zvChatNewsRender();
  }
  if (chat.open) return;
  chat.unread += count;
  const arrived = news?.map(({ kind }) => kind ?? 'reply') ?? Array.from({ length: count }, () => 'reply');
  for (const kind of arrived) chat.kinds[kind] = (chat.kinds[kind] ?? 0) + 1;
  on._zvChatBadgeRender();
  on._footerLogoSignal();
}

/** Adds the style of the launcher's glow, once. */
export function _zvChatGlowCss(): void {
  if (document.getElementById('zvChatGlowCss')) return;
  // Only how much of it shows changes, which takes the page no work: to draw it larger, each picture would be laid together anew.
  const css = `@keyframes zvChatGlow { 0%, 100% { opacity: 0.3 } 50% { opacity: 1 } }
    #zvChatLaunch.ringing::before { content: ''; position: absolute; inset: 0; border-radius: inherit;
      box-shadow: 0 0 18px 2px var(--zv-nc, #06b6d4); opacity: 0.6; animation: zvChatGlow 1.9s ease-in-out 10 }
    @media (prefers-reduced-motion: reduce) { #zvChatLaunch.ringing::before { animation: none } }`;
  document.head.append(Object.assign(document.createElement('style'), { id: 'zvChatGlowCss', textContent: css }));
}
