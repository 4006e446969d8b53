import { address } from '#core/shared/addresses.ts';
import type { Config } from '#core/shared/config.ts';
import { _utmTag } from '#outreach/tracking/shared/utm.ts';

/** Lower-case letters and digits with dashes between; an accent parts a word. */
export function dashed(text: string, most: number = Infinity): string {
  return text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-/, '')
    .slice(0, most)
    .replace(/-$/, '');
}

/** Where the zone page is served, with a slash at its end. */
export function zoneBase(config: Config): string {
  return `${address(config, 'roomBaseUrl') || `${address(config, 'siteBaseUrl')}/r`}/`;
}

/** A zone's public address. Only the token counts: the words after it, the subject first, are for people to read. */
export function _roomUrl(config: Config, roomToken: string, slugParts: readonly (string | undefined)[] = []): string {
  const parts = slugParts.map((part) => dashed(part ?? '')).filter(Boolean);
  const slug = dashed(parts.join('-'), 60);
  const url = zoneBase(config) + roomToken + (slug && `/${slug}`);
  return _utmTag(url, 'zone', { campaign: parts[0] ?? 'zone' }, address(config, 'siteBaseUrl') || undefined);
}

const withQuery = (url: string, key: string, value: string): string =>
  `${url}${url.includes('?') ? '&' : '?'}${key}=${encodeURIComponent(value)}`;

/** The link that names its reader. */
export const personalLink = (url: string, ref: string): string => withQuery(url, 'p', ref);

/** A link as the page's owner opens it: with their key, a look at the page counts as no visit. */
export function _roomPreviewUrl(link: string, previewKey: string = ''): string {
  return previewKey ? withQuery(link, 'pk', previewKey) : link;
}
