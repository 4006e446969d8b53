// What the buttons over a text box do to its text.

import { itemNumber } from '#zones/reader-page/shared/markdown.ts';

/** A text with its selection. */
export interface Typed {
  value: string;
  start: number;
  end: number;
}
export type Mark = 'bold' | 'italic' | 'code' | 'link' | 'hr' | 'h' | 'ul' | 'ol' | 'quote';

const around: Partial<Record<Mark, readonly [mark: string, placeholder: string]>> = {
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
  const [sign, sample] = around[mark] ?? [];
  if (sign) {
    const words = selected || (sample ?? '');
    return put(selection, sign + words + sign, sign.length, sign.length + words.length);
  }
  const lines = wholeLines(selection);
  const written = value
    .slice(lines.start, lines.end)
    .split('\n')
    .map((line, at) => (before[mark]?.(at) ?? '') + line.replace(anyPrefix, ''))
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
