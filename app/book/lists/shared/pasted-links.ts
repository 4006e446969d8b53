import { parse } from 'tldts';
import { _domainBrand, domOf, namesNoSite } from '#core/shared/domain.ts';
import type { ListItem } from './list.ts';

const link =
  /(?<![\p{L}\p{M}\d_])(?:https?:\/\/)?(?:[\p{L}\d](?:[\p{L}\p{M}\d-]{0,61}[\p{L}\p{M}\d])?\.){1,10}\p{L}{2,}(?:\/[^\s,;<>"')\]]*)?/giu;
const mostItems = 300;
const longestName = 80;

/** A name to show for a site: `harlow-sons.co.uk` is "Harlow Sons". */
export function _listNameFromDomain(host: string): string {
  return _domainBrand(host).brand;
}

/** The sites named in a text that somebody pasted, each once; what stands beside the only one of a line is its name. */
export function _listParseText(text: string): ListItem[] {
  const items = new Map<string, ListItem>();
  for (const line of text.split(/[\r\n]+/)) {
    const sites = sitesIn(line);
    for (const site of sites) {
      const domain = domOf(site);
      const path = site
        .replace(/^https?:\/\//i, '')
        .replace(/^[^/]*/, '')
        .replace(/(?<!\/)\/+$/, '');
      const key = domain + path;
      if (items.has(key)) continue;
      const name = (sites.length === 1 && besides(site, line)) || _listNameFromDomain(domain) || domain;
      items.set(key, { name, url: addressOf(site), domain, note: '' });
      if (items.size === mostItems) return [...items.values()];
    }
  }
  return [...items.values()];
}

/** What only reads like a site: "Offer.pdf", and "St.Gallen", where a word follows the point. "Harlow.Com" is one. */
function isOtherName(hit: string): boolean {
  return !hit.includes('/') && (namesNoSite(hit) || (/\.\p{Lu}\p{Ll}+$/u.test(hit) && !parse(hit).isIcann));
}

/** Mail addresses are no sites. */
function sitesIn(line: string): string[] {
  return [...line.matchAll(link)].flatMap(({ 0: match, index }) => {
    const hit = match.replace(/(?<![.,;:)])[.,;:)]+$/, '');
    const isMail =
      hit.includes('@') || line[index - 1] === '@' || /^[\w.+-]{0,64}@/.test(line.slice(index + match.length, index + match.length + 65));
    return isMail || !domOf(hit).includes('.') || isOtherName(hit) ? [] : hit;
  });
}

export function addressOf(site: string): string {
  return /^https?:\/\//i.test(site) ? site : `https://${site}`;
}

const trimMarks = (text: string): string => text.replace(/^[\s\-–—:•*|,;]+|[\s\-–—:•*|,;]+$/g, '');

/** What the person wrote beside a link, when it is short enough for a name: "Harlow" of "2. Harlow (harlow.example)". */
function besides(hit: string, line: string): string {
  const written = line.replace(/(?<!\S)\S{0,300}@\S*/g, ' ');
  const at = written.indexOf(hit);
  // What follows at once is the address's own port or question, or ends the sentence.
  const after = written.slice(at + hit.length).replace(/^(?:(?::\d|[?#])[^\s"'<>)\]]*|[.!]+(?=\s|$))/, '');
  const parts = [written.slice(0, at), after].map((part) => part.trim());
  if (parts.join(' ').length > 2 * longestName) return '';
  const name = parts
    .map(trimMarks)
    .join(' ')
    .replace(/^\d{1,3}[.)]\s+/, '')
    .replace(/\[([^[\]]*)\]\s*\(\s*\)/, '$1')
    .replace(/\(\s*\)|<\s*>|\[\s*\]|"\s*"/g, ' ')
    .replace(/\s+/g, ' ');
  // A row of a file has its cells in quotes.
  const bare = trimMarks(name).replace(/^"([^"]*)"$/, '$1');
  return name.length <= longestName && /[\p{L}\d]/u.test(bare) ? bare : '';
}
