import { xmlText } from '#core/shared/xml-text.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _evTimeCompose, _evTimeParse } from '#day/calendar/shared/event-time.ts';
import { linkTyped } from '../shared/link.ts';

/** HTML text that may stand in a page as it is. */
export class Markup {
  readonly text: string;
  constructor(text: string) {
    this.text = text;
  }
}
export type Piece = Markup | string | number | false | undefined | readonly Piece[];

export const esc = (text: unknown): string => xmlText(String(text ?? '')).replaceAll("'", '&#39;');

function write(piece: Piece): string {
  if (piece === undefined || piece === false) return '';
  if (piece instanceof Markup) return piece.text;
  return typeof piece === 'object' ? piece.map(write).join('') : esc(piece);
}

/** Escapes every value but markup, so that what a person typed stays text. Attributes are written in quotes. */
export function html(parts: TemplateStringsArray, ...values: Piece[]): Markup {
  return new Markup(parts.map((part, at) => part + write(values[at])).join(''));
}

/** Data for a script element, which nothing in it can close. */
export const scriptJson = (data: object): Markup => new Markup(JSON.stringify(data).replaceAll('<', String.raw`\u003c`));

/** The same again for what is a slug already, so addresses stay. */
export function slugify(text: unknown): string {
  return String(text ?? '')
    .trim()
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, 50)
    .replace(/-$/, '');
}

const sitePath = /^\/[a-z0-9/-]*$/i;
/** An address on the site itself; two slashes at its start would lead to another one. */
export const isSitePath = (text: string): boolean => sitePath.test(text) && !text.startsWith('//');

/** The address when it can be followed safely, else nothing. */
export function safeUrl(address: unknown): string {
  const text = String(address ?? '').trim();
  return /^(?:https?:\/\/|mailto:|tel:)[^\s"'<>]*$/i.test(text) ? text : '';
}

const signs: { readonly [escaped: string]: string } = { '&amp;': '&', '&lt;': '<', '&gt;': '>', '&quot;': '"', '&#39;': "'" };

/** Bold, italic and links, in text that is escaped already. `href` says where a path of the site leads. */
function inline(line: string, href: (path: string) => string): string {
  return esc(line)
    .replace(/\[([^[\]]+)\]\(((?:[^()\s]|\([^()\s]*\))+)\)/g, (_, label: string, written: string) => {
      const address = written.replaceAll(/&(?:amp|lt|gt|quot|#39);/g, (sign) => signs[sign]!);
      const target = isSitePath(address) ? href(address) : safeUrl(linkTyped(address));
      // A star in an address is no mark for bold or italic.
      return target ? `<a href="${esc(target).replaceAll('*', '%2A')}">${label}</a>` : label;
    })
    .replace(/\*\*([^*]+)\*\*/g, '<strong>$1</strong>')
    .replace(/(^|[\s(])\*([^*\s][^*]*)\*/g, '$1<em>$2</em>');
}

/** The part of Markdown that long texts may use: paragraphs, lists, small headings, bold, italic and links. */
export function md(text: unknown, href: (path: string) => string = (path) => path): Markup {
  const blocks = String(text ?? '')
    .replaceAll('\r', '')
    .split(/\n{2,}/)
    .map((block) => block.split('\n').filter((line) => line.trim()))
    .filter((lines) => lines.length);
  const written = blocks.map((lines) => {
    if (lines.every((line) => /^\s*[-*]\s/.test(line)))
      return `<ul>${lines.map((line) => `<li>${inline(line.replace(/^\s*[-*]\s+/, ''), href)}</li>`).join('')}</ul>`;
    const [, heading] = /^##\s+(.*)/.exec(lines[0]!) ?? [];
    if (heading && lines.length === 1) return `<h3>${inline(heading, href)}</h3>`;
    return `<p>${lines.map((line) => inline(line, href)).join('<br>')}</p>`;
  });
  return new Markup(written.join('\n'));
}

const usualDate: Intl.DateTimeFormatOptions = { weekday: 'short', month: 'short', day: 'numeric' };
export function fmtDate(date: unknown, parts: Intl.DateTimeFormatOptions = usualDate): string {
  const at = new Date(`${String(date ?? '').slice(0, 10)}T12:00:00Z`);
  return Number.isNaN(at.getTime()) ? '' : at.toLocaleDateString('en-US', { ...parts, timeZone: 'UTC' });
}

/** An hour that is kept as `13:30` or was typed as `7 pm`, the way visitors read it; any other text as it is. */
export function hourText(text: string): string {
  const hour = /^\d{1,2}(?::\d\d)? ?[ap]m$/i.test(text) ? _evTimeParse(text).t : text;
  return /^(?:[01]\d|2[0-3]):[0-5]\d$/.test(hour) ? _evTimeCompose(hour, null) : text;
}
/** From when to when something is. */
export const hoursText = (record: object): string =>
  ['startTime', 'endTime']
    .map((field) => hourText(firstText(record, field)))
    .filter(Boolean)
    .join('–');

export const grouped = (amount: number): string => Math.round(amount).toLocaleString('en-US');
export function money(amount: unknown): string {
  const value = Number(amount);
  return Number.isFinite(value) && value !== 0 ? `$${grouped(value)}` : '';
}

/** The file of the page at an address of the site. */
export const fileOf = (slug: string): string => (slug ? `/${slug}/index.html` : '/index.html');
