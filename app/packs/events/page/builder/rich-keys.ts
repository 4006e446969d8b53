// The small toolbar over a text with lists and bold and italic parts.
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';

export type RichKind = 'b' | 'i' | 'ul' | 'ol';

interface Marked {
  value: string;
  from: number;
  to: number;
}

const marks = { b: ['**', 'bold text'], i: ['*', 'italic text'] } as const;

function wrap({ value, from, to }: Marked, kind: 'b' | 'i'): Marked {
  const [mark, placeholder] = marks[kind];
  const [size, picked] = [mark.length, value.slice(from, to)];
  if (picked.length >= 2 * size && picked.startsWith(mark) && picked.endsWith(mark)) {
    const bare = picked.slice(size, -size);
    return { value: value.slice(0, from) + bare + value.slice(to), from, to: from + bare.length };
  }
  const isInside = value.slice(0, from).endsWith(mark) && value.startsWith(mark, to);
  // Between two stars stands bold text: italic goes inside it.
  if (isInside && (kind === 'b' || !value.slice(0, from).endsWith('**')))
    return { value: value.slice(0, from - size) + picked + value.slice(to + size), from: from - size, to: to - size };
  const words = picked || placeholder;
  return { value: value.slice(0, from) + mark + words + mark + value.slice(to), from: from + size, to: from + size + words.length };
}

const markers = { ul: /^\s*[-*•]\s+/, ol: /^\s*\d{1,3}[.)]\s+/ } as const;

function list({ value, from, to }: Marked, kind: 'ul' | 'ol'): Marked {
  const start = value.slice(0, from).lastIndexOf('\n') + 1;
  // What ends just behind a line break doesn't take in the next line.
  const last = to > from && value[to - 1] === '\n' ? to - 1 : to;
  const end = value.indexOf('\n', last) === -1 ? value.length : value.indexOf('\n', last);
  const lines = value.slice(start, end).split('\n');
  const isListed = lines.every((line) => !line.trim() || markers[kind].test(line)) && lines.some((line) => line.trim());
  let count = 0;
  const written = lines.map((line) => {
    if (!line.trim()) return line;
    if (isListed) return line.replace(markers[kind], '');
    const bare = line.replace(markers.ul, '').replace(markers.ol, '');
    return kind === 'ul' ? `- ${bare}` : `${++count}. ${bare}`;
  });
  const text = written.join('\n');
  return { value: value.slice(0, start) + text + value.slice(end), from: start, to: start + text.length };
}

/** What a press of the toolbar makes of a text and its selection. */
export function richEdit(given: Marked, kind: RichKind): Marked {
  return kind === 'b' || kind === 'i' ? wrap(given, kind) : list(given, kind);
}

export function _epRt(id: string, kind: RichKind): void {
  const area = document.querySelector<HTMLTextAreaElement>(`textarea#${CSS.escape(id)}`);
  if (!area) return;
  const { value, from, to } = richEdit({ value: area.value, from: area.selectionStart, to: area.selectionEnd }, kind);
  area.focus();
  area.select();
  // As if it were typed, so that it can be undone.
  document.execCommand('insertText', false, value);
  area.setSelectionRange(from, to);
}

export function _epRtKey(press: KeyboardEvent, area: HTMLElement): void {
  const kind = { b: 'b', i: 'i' }[press.key.toLowerCase()] as RichKind | undefined;
  if (!kind || !(press.ctrlKey || press.metaKey) || press.altKey || press.shiftKey) return;
  press.preventDefault();
  _epRt(area.id, kind);
}

export function _epRtBar(id: string): Html {
  const one = (kind: RichKind, label: string, shown: string): Html =>
    button({ label: shown, small: true, press: call('_epRt', id, kind), more: { title: label, 'aria-label': label } });
  return html`<span class="epd-bar">${one('b', 'Bold', 'B')}${one('i', 'Italic', 'I')}${one('ul', 'Bullets', '•')}${one('ol', 'Numbers', '1.')}</span>`;
}
