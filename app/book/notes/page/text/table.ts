import { html, type Html } from '#core/page/html.ts';
import { linked } from '#core/page/linked.ts';

function isRow(line: string): boolean {
  return /^\|.*\|$/.test(line.trim());
}
function cellsOf(line: string): string[] {
  return line
    .trim()
    .slice(1, -1)
    .split(/(?<!\\)\|/)
    .map((cell) => cell.replaceAll('\\|', '|').trim());
}
const isSeparator = (cells: string[]): boolean => cells.every((cell) => /^:?-{2,}:?$/.test(cell));
/** `$1,200`, `4k` and `12.5%`, and amounts as other countries write them: `1.200,00 €`, `1 200 €`, `1’200`. */
const numeric = /^[$€£]? ?-?\d(?:[\d,.’']|[ \u00a0\u202f](?=\d{3}))*[kKmM]? ?[%€£]?$/;

function tableOf(lines: readonly string[]): Html | '' {
  const [head, ...body] = lines.map(cellsOf).filter((cells) => !isSeparator(cells));
  if (!head) return '';
  const one = (cells: string[]): Html =>
    html`<tr>${cells.map((cell) => html`<td class="${numeric.test(cell) ? 'num' : ''}">${cell}</td>`)}</tr>`;
  return html`<div class="note-table"><table><thead><tr>${head.map((cell) => html`<th>${cell}</th>`)}</tr></thead><tbody>${body.map(one)}</tbody></table></div>`;
}

export function _noteHasTable(text: string): boolean {
  return text.split('\n').some((line) => isRow(line) && !isSeparator(cellsOf(line)));
}

/** A note's text, with lines between pipes drawn as the tables they are. */
export function _noteTableHtml(text: string): Html {
  const blocks: { table: boolean; lines: string[] }[] = [];
  for (const line of text.split('\n')) {
    const table = isRow(line);
    if (blocks.at(-1)?.table !== table) blocks.push({ table, lines: [] });
    blocks.at(-1)?.lines.push(line);
  }
  return html`${blocks.map(({ table, lines }) => (table ? tableOf(lines) : html`<div class="note-text">${linked(lines.join('\n'))}</div>`))}`;
}
