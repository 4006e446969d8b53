import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { NewsItem } from '../../shared/news.ts';
import { _zvNotifyColor } from '../launcher/kinds.ts';

/** Says when something happened, as short as it can be told from now. */
export function _zvAutoAgo(iso: string): string {
  const at = Date.parse(iso);
  if (Number.isNaN(at)) return '';
  const minutes = Math.round((Date.now() - at) / 60_000);
  if (minutes < 2) return 'just now';
  if (minutes < 60) return `${minutes} min ago`;
  const hours = Math.round(minutes / 60);
  return hours < 24 ? `${hours} h ago` : nearDay(new Date(at));
}

function newsRow({ kind, title, sub, at, actAt, entityType = '', entityId = '', roomId = '' }: NewsItem): Html {
  return html`<button type="button" class="news" onclick="${call('_zvChatNewsGo', entityType, entityId, roomId, actAt ?? at ?? '')}">
    <i style="background:${_zvNotifyColor(kind ?? 'reply')}"></i>
    <span class="two"><span class="cut">${title}</span><span class="cut">${sub}</span></span>
    <span class="num">${_zvAutoAgo(at ?? '')}</span>
  </button>`;
}

/** Draws what happened at the top of the open dock, the latest first. */
export function _zvChatNewsRender(): void {
  const place = document.getElementById('zvChatNews');
  if (!place) return;
  const { news } = on._ZV_CHAT;
  place.hidden = !news.length;
  place.innerHTML = news.toReversed().map(newsRow).join('');
}

/** Where a piece of news leads, the first that applies and is there. */
function waysTo(type: string, id: string, roomId: string, at: string): ((() => unknown) | undefined)[] {
  return [
    type === 'buyer_zone' && id ? () => on._zaZone(id, at) : undefined,
    type === 'work_zone' && id ? () => on._wzOpen(id) : undefined,
    roomId ? () => on._saRiFocus(roomId, at) : undefined,
    type === 'company' && id ? () => on.openCompanyById(id) : undefined,
    type && id ? () => on._openEntityPage(type, id) : undefined,
  ];
}

/** Opens the place that a piece of news is about. */
export async function _zvChatNewsGo(type: string, id: string, roomId = '', at = ''): Promise<void> {
  try {
    await waysTo(type, id, roomId, at).find(Boolean)?.();
  } catch (error) {
    console.warn('[chat]', error);
    if (type === 'lead') void on.goPanel('custom:lead');
  }
}
