import { _domainBrand, domOf } from '#core/shared/domain.ts';
import type { ListItem } from './list.ts';

const link = /\b(?:https?:\/\/)?(?:[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?\.){1,10}[a-z]{2,}(?:\/[^\s,;<>"')\]]*)?/gi;
const mostItems = 300;
const longestName = 80;

/** A name to show for a site: `harlow-sons.co.uk` is "Harlow Sons". */
export function _listNameFromDomain(host: string): string {
  return _domainBrand(host).brand;
}

/** The sites named in a text that somebody pasted, each once; what stands beside a link is its name. */
export function _listParseText(text: string): ListItem[] {
  const items = new Map<string, ListItem>();
  for (const line of text.split(/[\r\n]+/)) {
    for (const { 0: match, index } of line.matchAll(link)) {
      const hit = match.replace(/(?<![.,;:)])[.,;:)]+$/, '');
      const domain = domOf(hit);
      const isMail =
        hit.includes('@') || line[index - 1] === '@' || /^[\w.+-]{0,64}@/.test(line.slice(index + match.length, index + match.length + 65));
      const path = hit
        .replace(/^https?:\/\//i, '')
        .replace(/^[^/]*/, '')
        .replace(/(?<!\/)\/+$/, '');
      const key = domain + path;
      if (isMail || !domain.includes('.') || items.has(key)) continue;
      items.set(key, { name: besides(hit, line) || _listNameFromDomain(domain) || domain, url: addressOf(hit), domain, note: '' });
      if (items.size === mostItems) return [...items.values()];
    }
  }
  return [...items.values()];
}

export function addressOf(site: string): string {
  return /^https?:\/\//i.test(site) ? site : `https://${site}`;
}

/** What the person wrote beside a link, when it is short enough for a name. */
function besides(hit: string, line: string): string {
  const rest = line.replace(hit, ' ').trim();
  if (rest.length > 2 * longestName) return '';
  const name = rest.replace(/^[\s\-–—:•*|]+|[\s\-–—:•*|]+$/g, '');
  return name.length <= longestName ? name : '';
}
