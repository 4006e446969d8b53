// What the zone page makes of an address.
import { _isHomepage } from '#zones/hub/shared/links.ts';

/** The line of the page that sets where its operations go; an app that serves the page itself replaces it. */
export const FN_LINE = `var FN_URL = document.querySelector('meta[name="zv-fn"]')?.content;`;

/** With the zone's token after it: what a browser keeps once its reader has subscribed. */
export const subscribedMark = 'zv_room_sub_';

/** The zone's token: from the head of a named page, else from the path, else from the query. */
export function findToken(link: string, { pathname, searchParams }: URL): string {
  const found =
    /^zone:([0-9a-f]{32})$/.exec(link) ?? /\/r\/([0-9a-f]{32})/.exec(pathname) ?? /^([0-9a-f]{32})$/.exec(searchParams.get('r') ?? '');
  return found?.[1] ?? '';
}

/** The seconds of `200`, `200s` or `3m20s`. */
function secondsOf(time: string): number {
  const units: Record<string, number> = { h: 3600, m: 60 };
  return [...time.matchAll(/(\d+)([hms]?)/g)].reduce((sum, [, count, unit = '']) => sum + Number(count) * (units[unit] ?? 1), 0);
}

const players: [recognised: RegExp, player: (id: string, query?: string) => string][] = [
  // A link that was copied at a moment of the video begins there.
  [
    /^https?:\/\/(?:(?:www\.|m\.)?youtube\.com\/watch\?v=|youtu\.be\/)([\w-]{6,})(?:.*[?&#]t=([\dhms]+))?/i,
    (id, time) => `https://www.youtube.com/embed/${id}${time ? `?start=${secondsOf(time)}` : ''}`,
  ],
  // A video that is not listed has its key in its address.
  [
    /^https?:\/\/(?:www\.)?vimeo\.com\/(\d+)(?:(?:\/|\?h=)([0-9a-f]+))?/i,
    (id, key) => `https://player.vimeo.com/video/${id}${key ? `?h=${key}` : ''}`,
  ],
  [/^https?:\/\/(?:www\.)?loom\.com\/share\/([a-z0-9]+)/i, (id) => `https://www.loom.com/embed/${id}`],
  [
    /^https?:\/\/video\.tv\.adobe\.com\/v\/(\d+)[^?#]*(\?[^#]*)?/i,
    (id, query = '?quality=12&learn=on') => `https://video.tv.adobe.com/v/${id}/${query}`,
  ],
];

/** The player of a video service; empty for any other address. */
export function embedUrl(address: string = ''): string {
  for (const [recognised, player] of players) {
    const [, id, query] = recognised.exec(address.trim()) ?? [];
    if (id) return player(id, query);
  }
  return '';
}

export function fileVideoUrl(address: string = ''): string {
  return /^https?:\/\/[^?#]+\.(?:mp4|m4v|mov|webm|ogv)(?:[?#]|$)/i.test(address.trim()) ? address.trim() : '';
}

export function _linkDomain(address: string = ''): string {
  return /^https?:\/\/(?:[^/?#]*@)?(?:www\.)?([^/?#:]+)/i.exec(address.trim())?.[1]?.toLowerCase() ?? '';
}

/** The label of a customer example's link: a site's front door is visited, anything deeper is a story. */
export function caseCta({ url = '', cta = '' }: { url?: string; cta?: string }): string {
  const wanted = cta.toLowerCase();
  return wanted === 'visit' || (wanted !== 'story' && _isHomepage(url.trim())) ? 'Visit site →' : 'Read the full story →';
}

/** Whom a booking link was written to and, for a booking in one tap, the slot and who else attends. */
export interface BookingLink {
  s: string;
  e: string;
  em: string;
  nm: string;
  guests: string[];
}

export function readBookingLink(parameter: string): BookingLink | undefined {
  try {
    const bytes = Uint8Array.from(atob(parameter.replaceAll('-', '+').replaceAll('_', '/')), (byte) => byte.charCodeAt(0));
    const { s, e, em, nm, g } = JSON.parse(new TextDecoder().decode(bytes)) as Record<string, unknown>;
    if (typeof em !== 'string' || em.indexOf('@') < 1) return undefined;
    const guests = Array.isArray(g) ? g.map(String) : [];
    return { s: String(s ?? ''), e: String(e ?? ''), em: em.toLowerCase().slice(0, 200), nm: String(nm ?? '').slice(0, 120), guests };
  } catch {
    return undefined;
  }
}
