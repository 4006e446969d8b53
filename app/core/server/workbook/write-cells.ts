import { xmlText } from '#core/shared/xml-text.ts';
import { dateSerial, fifteenDigits, type Shown } from './dates.ts';
import { readRows, type Cell, type Looks } from './sheet-xml.ts';

/** New texts by row and column from 0; what is missing stays as it is. */
export type Grid = readonly (readonly (string | null)[] | null)[];

function lettersOf(column: number): string {
  return column > 0 ? lettersOf(Math.floor((column - 1) / 26)) + String.fromCharCode(65 + ((column - 1) % 26)) : '';
}

/** What a spreadsheet would keep as a number if the text were typed there. */
function numberOf(text: string, shown: Shown | undefined, from1904: boolean): number | undefined {
  if (shown === 'date') return dateSerial(text, from1904);
  const figure = shown === 'percent' ? text.replace(/%$/, '') : text;
  if (!/^-?(?:0|[1-9]\d{0,14})(?:\.\d+)?$/.test(figure)) return undefined;
  return shown === 'percent' ? fifteenDigits(Number(figure) / 100) : Number(figure);
}

interface Made {
  /** Before each tag's name, where the file has one. */
  prefix: string;
  row: string;
  looks: Looks;
  /** The styles of the figures and days above, by column: a new cell below one looks alike. */
  above: ReadonlyMap<number, string>;
}

function cellXml({ prefix, row, looks }: Made, column: number, text: string, style = ''): string {
  const open = `<${prefix}c r="${lettersOf(column)}${row}"${style && ` s="${xmlText(style)}"`}`;
  const number = numberOf(text, looks.shown[Number(style)], looks.from1904);
  if (!text) return `${open}/>`;
  if (number !== undefined) return `${open}><${prefix}v>${number}</${prefix}v></${prefix}c>`;
  return `${open} t="inlineStr"><${prefix}is><${prefix}t xml:space="preserve">${xmlText(text)}</${prefix}t></${prefix}is></${prefix}c>`;
}

const isFigure = ({ t = 'n' }: Cell['attributes']): boolean => t === 'n';

/** The cells of a row, old and new, in their order. */
function cellsXml(xml: string, cells: readonly Cell[], texts: readonly (string | null)[], made: Made): string {
  const kept = new Map(cells.map((cell) => [cell.column, cell]));
  const added = texts.flatMap((text, at) => (text && !kept.has(at + 1) ? [at + 1] : []));
  const written = [...kept.keys(), ...added]
    .toSorted((a, b) => a - b)
    .map((column) => {
      const cell = kept.get(column);
      const text = texts[column - 1] ?? null;
      const stays = cell && (text === null || cell.hasFormula);
      const style = cell ? cell.attributes['s'] : made.above.get(column);
      return stays ? xml.slice(cell.start, cell.end) : cellXml(made, column, text ?? '', style);
    });
  return written.join('');
}

const holds = (texts: Grid[number] | undefined): texts is (string | null)[] => Boolean(texts?.some((text) => text !== null));

/** A sheet with some cells changed. Formulas, looks and everything else stay as they are. */
export function writeCells(xml: string, grid: Grid, looks: Looks): string {
  const end = /<\/((?:\w+:)?)sheetData\s*>|<((?:\w+:)?)sheetData\s*\/>/.exec(xml);
  if (!end) throw new Error('This sheet can’t be written to.');
  const prefix = end[1] ?? end[2] ?? '';
  const pieces: string[] = [];
  let done = 0;
  let last = 0;
  const above = new Map<number, string>();
  /** The rows up to this one that the file doesn't hold: it leaves out those that are empty. */
  const newRows = (upTo: number): string[] =>
    grid.slice(last, upTo).flatMap((texts, at) => {
      const row = String(last + at + 1);
      return texts?.some(Boolean)
        ? `<${prefix}row r="${row}">${cellsXml(xml, [], texts, { prefix, row, looks, above })}</${prefix}row>`
        : [];
    });
  for (const { attributes, start, inside, end: after, cells } of readRows(xml)) {
    const row = Number(attributes['r'] ?? last + 1);
    pieces.push(xml.slice(done, start), ...newRows(row - 1));
    [done, last] = [start, row];
    const texts = grid[row - 1];
    if (holds(texts)) {
      const open = xml.slice(start, inside).replace(/\s*\/>$/, '>');
      pieces.push(open, cellsXml(xml, cells, texts, { prefix, row: String(row), looks, above }), `</${prefix}row>`);
      done = after;
    }
    for (const { column, attributes: own } of cells) above.set(column, isFigure(own) ? (own['s'] ?? '') : '');
  }
  pieces.push(xml.slice(done, end.index), end[1] === undefined ? `<${prefix}sheetData>` : '', ...newRows(grid.length));
  return [...pieces, `</${prefix}sheetData>`, xml.slice(end.index + end[0].length)].join('');
}
