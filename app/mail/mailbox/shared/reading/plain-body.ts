/** A stored body that is plain text, often with its line breaks lost and full of tracking links, made readable. */
import { rawLines } from '#core/shared/raw-lines.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { bareLinks } from '#mail/filing/shared/links.ts';

const realTag =
  /<(?:p|div|br|table|tr|td|span|a|ul|ol|li|h[1-4]|img|strong|b|i|em|font|html|body|head|style|!doctype|blockquote|hr)(?=[\s/>])/i;

/** A tag's name must end: `<emma@…>` is an address. */
export function _looksLikeRealHtml(body: string): boolean {
  return realTag.test(body);
}

function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/** Where a link goes that Outlook has wrapped. */
export function _decodeSafeLink(url: string): string {
  const inner = url.toLowerCase().includes('safelinks.protection.outlook.com') ? /url=([^&]*)/i.exec(url)?.[1] : undefined;
  return inner === undefined ? url : decoded(inner);
}

const isWebLink = (text: string): boolean => /^https?:\/\//i.test(text);

/** Where a click-tracking redirect leads, when it says so. */
export function _unwrapTrackedUrl(url: string): string {
  const query = URL.parse(url)?.searchParams;
  const named = ['url', 'u', 'q', 'target', 'redirect', 'redirect_url', 'dest', 'destination'].map((key) => query?.get(key) ?? '');
  return named.find(isWebLink) ?? /^https:\/\/urldefense\.com\/v3\/__(https?:.+?)__;/i.exec(url)?.[1] ?? url;
}

export function _shortUrlLabel(url: string): string {
  const whole = url.replace(/^.*?:\/\//, '').replace(/^www\./i, '');
  const [host = '', first, ...deeper] = whole.replace(/[?#].*$/s, '').split('/');
  const kept = first === undefined ? host : `${host}/${first}`;
  const label = (deeper.length || /[?#]/.test(whole)) && !kept.endsWith('/') ? `${kept}…` : kept;
  return label.length > 40 ? `${label.slice(0, 38)}…` : label;
}

/** As programs write bold words in plain text. */
const boldWords = /(?<![^\s("'>])\*(?=\S)([^*]{1,300})(?<=\S)\*(?![\p{L}\p{N}])/gu;

/** How wide mail programs wrap plain text. */
const [narrowest, widest] = [50, 80];
const opensLine = /^(?:[•▪●‣⁃*>-]|\(?\d{1,3}(?:\.\d{1,3})*[.)](?=\s|\D))/;

/** A text with the lines joined that a mail program broke for their length: a break says nothing where the next word had no room. */
export function unwrapped(text: string): string {
  const lines = text.split('\n').map((line) => line.trimEnd());
  // A long web address stands on a line of any length.
  const holdsAddress = (line: string): boolean => /\S{40}/.test(line);
  const width = lines.reduce((most, line) => (holdsAddress(line) ? most : Math.max(most, line.length)), 0);
  const goesOn = (line: string, next = ''): boolean => {
    const [word = ''] = next.trim().split(/\s/, 1);
    const isNew = !word || opensLine.test(next.trim()) || /^>|[?:;]$/.test(line);
    return !isNew && (holdsAddress(line) ? /^\p{Ll}/u.test(word) : line.length + 1 + word.length > width);
  };
  const isWrapped = lines.some((line, at) => goesOn(line, lines[at + 1]) && /^\s*\p{Ll}/u.test(lines[at + 1]!));
  if (!isWrapped || width < narrowest || width > widest) return text;
  return lines
    .map((line, at) => (at && goesOn(lines[at - 1]!, line) ? ` ${line.trim()}` : `\n${line}`))
    .join('')
    .slice(1);
}

/** What somebody wrote, without the marks of the plain text in which it came. Where the mail has HTML, these stand for bold words, too. */
export function readable(text: string, hasHtml: boolean): string {
  const words = bareLinks(unwrapped(text));
  return (hasHtml ? words.replace(boldWords, '$1') : words).replace(/\n(?:[ \t]*\n){2,}/g, '\n\n').trim();
}

/** In angle brackets, in square brackets, after a scheme, or a word that may be a link without one. */
const links = new RegExp(
  rawLines`
    <(https?://[^\s<>"']+)>|\[(https?://[^\s<>"'\]]+)\]|(https?://[^\s<>"']+)|
    (?<![^\s(])([a-z0-9](?:(?!\[?https?://)[^\s<>"',]){4,})
  `,
  'gi',
);

const isBareLink = (word: string): boolean => word.length >= 5 && !word.includes('@') && /^(?:www\.|[^/.][^/]*\.[a-z]{2,}\/)/i.test(word);

/** One block of text as HTML, its links as anchors with short labels. */
export function _cleanEmailText(block: string): string {
  const words = (text: string): string => xmlText(text).replace(/\r?\n/g, '<br>');
  let [written, lastLink, lastMark, from] = ['', '', '', 0];
  for (const found of block.matchAll(links)) {
    const [whole, angled, squared, plain, bare] = found;
    const wrapped = angled ?? squared;
    const link = (wrapped ?? plain ?? bare ?? '').replace(/(?<![.,;:)!])[.,;:)!]+$/, '');
    if (bare && !isBareLink(link)) continue;
    const before = block.slice(from, found.index);
    from = found.index + (wrapped ? whole.length : link.length);
    written += words(before);
    lastMark = before.at(-1) ?? lastMark;
    const inner = _decodeSafeLink(link);
    const address = isWebLink(inner) ? inner : bare ? `https://${link}` : link;
    // A conversion from HTML leaves a link's own address behind it, in brackets.
    if (wrapped && address === lastLink) continue;
    if (wrapped ? /\S/.test(lastMark) : /[\p{L}\d]/u.test(lastMark)) written += ' ';
    const label = _shortUrlLabel(_unwrapTrackedUrl(address));
    written += `<a href="${xmlText(address)}" target="_blank" rel="noopener">${xmlText(label)}</a>`;
    [lastLink, lastMark] = [address, label.at(-1) ?? ''];
  }
  return written + words(block.slice(from));
}

const openings = [
  'From: |To: |Date: |Subject: |Sent: |Cc: ',
  'Thanks, |Thank you, |Best, |Best regards, |Regards, |Cheers, |Sincerely, |Hi |Hello |Hey ',
  "Book time to meet with me|If you'd like me to stop|If you would like me to stop",
  'Let me know|Quickly, |Would you be open|Did you get a chance',
].join('|');
const anywhere = new RegExp(`(?=${openings})`);
/** A text that has kept its lines also says "Ship To: Oslo" and "say Hello to Bo" within them. */
const betweenLines = new RegExp(`\\n\\s*\\n|\\n ?(?=${openings})`);

/** A text as paragraphs, which begin at its empty lines and at the words that usually open one. */
export function _emailTextToParagraphs(text: string): string {
  const whole = text.replace(/[ \t]+/g, ' ').trim();
  const blocks = whole.split(whole.includes('\n') ? betweenLines : anywhere).flatMap((block) => block.trim() || []);
  return blocks.map((block) => `<p style="margin:0 0 11px;line-height:1.55">${_cleanEmailText(block)}</p>`).join('') || xmlText(text);
}
