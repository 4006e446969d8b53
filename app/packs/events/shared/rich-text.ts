// The few marks that a host writes into an event's texts. The page, the mails and the previews read them alike.
import { xmlText } from '#core/shared/xml-text.ts';

export interface TextPart {
  tag: 'p' | 'ul' | 'ol';
  lines: string[];
  /** Those that stand before the lines of a numbered list. */
  numbers: number[];
}

const item = /^\s*(?:[-*•]|(\d{1,3})[.)])\s+(.*)$/;

/** Paragraphs and lists, their lines as they were written. An empty line ends a paragraph, and no list. */
export function richParts(written: string): TextPart[] {
  const parts: TextPart[] = [];
  let isOpen = false;
  for (const line of written.replaceAll('\r', '').split('\n')) {
    const [isItem, number, words = ''] = item.exec(line) ?? [];
    const tag = isItem ? (number ? 'ol' : 'ul') : 'p';
    if (!line.trim()) {
      isOpen = false;
      continue;
    }
    const last = parts.at(-1);
    const part: TextPart = last?.tag === tag && (isOpen || tag !== 'p') ? last : { tag, lines: [], numbers: [] };
    if (part !== last) parts.push(part);
    part.lines.push(isItem ? words : line);
    if (number) part.numbers.push(Number(number));
    isOpen = true;
  }
  return parts;
}

/** The number of a list's line where it isn't the next one: text may stand in between, and "12. März" is a date. */
export function ownNumber({ numbers }: TextPart, at: number): number | undefined {
  return numbers[at] === (numbers[at - 1] ?? 0) + 1 ? undefined : numbers[at];
}

const heading = /^\s*#{1,6}\s+(?=\S)/;
const link = /\[([^[\]]+)\]\((https?:\/\/[^\s()<>"]+)\)/g;
/** One that is marked as a link, or an address as it stands, up to the mark that ends its sentence or quotation. */
const anyLink = new RegExp(
  String.raw`${link.source}|(?<![\w/.@-])((?:https?:\/\/|www\.)(?:&amp;|[^\s()<>"&])*[^\s()<>"&.,;:!?*'’”])`,
  'gi',
);

/**
 * `**bold**` and `*italic*` in a line that is HTML-escaped already, and what stands in texts that hosts paste from an AI: a heading is
 * bold, a link a link, an address leads there. The stars of a "5* hotel with 4* rooms" are no marks.
 */
export function marked(escaped: string): string {
  const line = heading.test(escaped) ? `**${escaped.replace(heading, '').replaceAll('**', '').trim()}**` : escaped;
  return line
    .replace(/\*\*(?=\S)(.+?)(?<=\S)\*\*(?!\*)/g, '<strong>$1</strong>')
    .replace(/\*(?=\S)(.+?)(?<=\S)\*/g, '<em>$1</em>')
    .replace(anyLink, (_, words: string, url: string, bare = '') => {
      const address = url || bare.replace(/^www/i, 'https://www');
      return `<a href="${address}">${words || bare}</a>`;
    });
}

/** Plain text with lists and empty lines, as HTML that mail programs show alike. */
export function _evRichText(written: string, size = 14): string {
  const style = `style="margin:0 0 14px;font-size:${size}px;line-height:1.55"`;
  const inline = (line: string): string => marked(xmlText(line));
  return richParts(written)
    .map((part) => {
      const { tag, lines } = part;
      if (tag === 'p') return `<p ${style}>${lines.map(inline).join('<br>')}</p>`;
      const items = lines.map((line, at) => {
        const number = ownNumber(part, at);
        return `<li${number === undefined ? '' : ` value="${number}"`}>${inline(line)}</li>`;
      });
      return `<${tag} ${style}>${items.join('')}</${tag}>`;
    })
    .join('');
}

/** The same for the text of a mail: its lines without their marks, and where its links lead. */
export function plainText(written: string): string {
  const lines = written.split('\n').map((line) => line.replace(heading, '').replaceAll('**', '').replace(link, '$1 ($2)'));
  return lines.join('\n').trim();
}

/** In one line without marks, for the card that other programs show of a link. */
export function unmarked(written: string): string {
  const lines = richParts(written).flatMap(({ lines: all, numbers }) =>
    all.map((line, at) => `${numbers[at] === undefined ? '' : `${numbers[at]}. `}${line.replace(heading, '').trim()}`),
  );
  return lines.join(' ').replaceAll('**', '').replace(link, '$1');
}
