// What the buttons over a text box do to its text.

import { itemNumber } from '#zones/reader-page/shared/markdown.ts';

/** A text with its selection. */
export interface Typed {
  value: string;
  start: number;
  end: number;
}
export type Mark = 'bold' | 'italic' | 'code' | 'link' | 'hr' | 'h' | 'ul' | 'ol' | 'quote';

const signs: Partial<Record<Mark, readonly [sign: keyof typeof within, placeholder: string]>> = {
  bold: ['**', 'bold text'],
  italic: ['*', 'italic text'],
  code: ['`', 'code'],
};
const before: Partial<Record<Mark, (at: number) => string>> = {
  h: () => '## ',
  ul: () => '- ',
  ol: (at) => `${at + 1}. `,
  quote: () => '> ',
};
const anyPrefix = new RegExp(String.raw`^\s*(?:#{1,3}\s|[-*]\s+|${itemNumber.source})|^\s*>\s?`, 'iu');
const placeholder = 'https://';

/** Puts a text in the place of the selection, and selects the part of it from `from` to `to`. */
function put({ value, start, end }: Typed, text: string, from: number, to: number): Typed {
  return { value: value.slice(0, start) + text + value.slice(end), start: start + from, end: start + to };
}

function wholeLines({ value, start, end }: Typed): Typed {
  const after = value.indexOf('\n', end);
  return { value, start: start && value.lastIndexOf('\n', start - 1) + 1, end: after < 0 ? value.length : after };
}

/** The same signs within the words that get them: one run can't hold another. */
const within = { '**': /\*\*/g, '*': /(?<![*\p{L}\d])\*(?=[^\s*])|(?<=[^\s*])\*(?![*\p{L}\d])/gu, '`': /`/g };

/** Of each selected line its words. What makes the line an item or a heading stands before every sign, and blanks stand outside. */
function wordsIn({ value, start, end }: Typed): [from: number, to: number][] {
  let next = start;
  return value
    .slice(start, end)
    .split('\n')
    .flatMap((line) => {
      const isWhole = next === 0 || value[next - 1] === '\n';
      const [lead = ''] = (isWhole && anyPrefix.exec(line)) || /^\s*/.exec(line)!;
      // The selection may reach over the signs that are there.
      const [, signs = ''] = /^([*`]+)[^*`]+\1$/.exec(line.slice(lead.length).trimEnd()) ?? [];
      const [from, to] = [next + lead.length + signs.length, next + line.trimEnd().length - signs.length];
      next += line.length + 1;
      return from < to ? [[from, to]] : [];
    });
}

/** Puts the sign around the selected words, or takes it off where all have it; nothing when there are none. */
function signed(typed: Typed, sign: keyof typeof within): Typed | undefined {
  const { value } = typed;
  const words = wordsIn(typed);
  const has = ([from, to]: [number, number]): boolean => {
    let around = 0;
    while (value[from - around - 1] === sign[0] && value[to + around] === sign[0]) around += 1;
    // Three asterisks are bold and italic.
    return sign.length > 1 ? around > 1 : around % 2 === 1;
  };
  const isOff = words.every(has);
  let [text, read] = ['', 0];
  const written = words.map(([from, to]) => {
    const [old, added] = [isOff ? sign.length : 0, isOff || has([from, to]) ? '' : sign];
    text += value.slice(read, from - old) + added;
    const start = text.length;
    text += value.slice(from, to).replace(within[sign], '');
    const end = text.length;
    text += added;
    read = to + old;
    return words.length > 1 ? { start: start - added.length, end: text.length } : { start, end };
  });
  const [first, last] = [written[0], written.at(-1)];
  return first && last && { value: text + value.slice(read), start: first.start, end: last.end };
}

export function marked(typed: Typed, mark: Mark): Typed {
  const { value } = typed;
  const [start, end] = [Math.min(typed.start, typed.end), Math.max(typed.start, typed.end)];
  const selection = { value, start, end };
  const selected = value.slice(start, end);
  if (mark === 'hr') {
    const rule = `${start > 0 && value[start - 1] !== '\n' ? '\n' : ''}---\n`;
    return put(selection, rule, rule.length, rule.length);
  }
  if (mark === 'link') {
    const lead = `[${selected || 'link text'}](`;
    return put(selection, `${lead}${placeholder})`, lead.length, lead.length + placeholder.length);
  }
  const [sign, sample] = signs[mark] ?? [];
  if (sign)
    return signed(selection, sign) ?? put({ value, start: end, end }, sign + sample + sign, sign.length, sign.length + sample!.length);
  const lines = wholeLines(selection);
  const old = value.slice(lines.start, lines.end).split('\n');
  const isEmpty = old.every((line) => !line.trim());
  let count = 0;
  // The blank lines between paragraphs are no items.
  const written = old
    .map((line) => (line.trim() || isEmpty ? (before[mark]?.(count++) ?? '') + line.replace(anyPrefix, '') : line))
    .join('\n');
  return put(lines, written, 0, written.length);
}

/** A link to a tab by its name. A bracket would end the link early, and the name's beginning is enough to find the tab. */
export function jumpTo(label: string): string {
  return `[${label.replaceAll('[', '(').replaceAll(']', ')')}](#${label.split(')')[0]})`;
}

/** Moves the touched lines two blanks to the right, or back. */
export function _rbFmtIndentText(value: string, start: number, end: number, direction: number): Typed {
  const lines = wholeLines({ value, start, end });
  const old = value.slice(lines.start, lines.end).split('\n');
  const moved = old.map((line) => (direction > 0 ? `  ${line}` : line.replace(/^(?:\t| {1,2})/, '')));
  const text = moved.join('\n');
  const first = (moved[0]?.length ?? 0) - (old[0]?.length ?? 0);
  const all = text.length - (lines.end - lines.start);
  return {
    value: value.slice(0, lines.start) + text + value.slice(lines.end),
    start: Math.max(lines.start, start + first),
    end: Math.max(lines.start, end + all),
  };
}
