import { dateText } from './parts.ts';
import { readXml, type Piece } from './xml.ts';

export interface Looks {
  shared: readonly string[];
  dates: readonly boolean[];
  from1904: boolean;
}

/** A cell as the file holds it, and where. */
export interface Cell {
  /** From 1. */
  column: number;
  attributes: Piece['attributes'];
  value: string;
  hasFormula: boolean;
  start: number;
  end: number;
}
export interface Row extends Pick<Cell, 'attributes' | 'start' | 'end'> {
  cells: Cell[];
  /** Where its first cell may stand; an empty tag has no such place, and its end stands here. */
  inside: number;
}

export function* readRows(xml: string): Generator<Row> {
  let row: Row | undefined;
  let cell: Cell | undefined;
  let inValue = false;
  for (const { name, closes, attributes, text, start, end } of readXml(xml)) {
    if (!name) {
      if (inValue && cell) cell.value += text;
    } else if (name === 'v' || name === 't') inValue = !closes;
    else if (name === 'f' && cell) cell.hasFormula = true;
    else if (name === 'row' && !closes) row = { attributes, start, inside: end, end, cells: [] };
    else if (name === 'row' && row) yield { ...row, end };
    else if (name === 'c' && closes && cell) cell.end = end;
    else if (name === 'c' && row) {
      const column = attributes['r'] ? columnOf(attributes['r']) : (row.cells.at(-1)?.column ?? 0) + 1;
      row.cells.push((cell = { column, attributes, value: '', hasFormula: false, start, end }));
    }
  }
}

/** The last that a spreadsheet program knows, XFD. */
const lastColumn = 16_384;

/** A row's cells as people see them: every cell a text, an empty one an empty text. */
export function textsOf({ cells }: Row, looks: Looks): string[] {
  const texts: string[] = [];
  for (const cell of cells) {
    if (cell.column > lastColumn) continue;
    while (texts.length < cell.column - 1) texts.push('');
    texts[cell.column - 1] = shownText(cell, looks);
  }
  return texts;
}

/** More than a part of readable size can fill: a small file could ask for far more with one distant cell a row. */
const mostCells = 25_000_000;

export function readSheet(xml: string, looks: Looks): string[][] {
  let left = mostCells;
  return Array.from(readRows(xml), (row) => {
    const texts = textsOf(row, looks);
    if ((left -= texts.length) < 0) throw new Error('This sheet has too many cells.');
    return texts;
  });
}

/** The place of a column by its letters: `A1` is 1, `AB7` is 28. */
function columnOf(reference: string): number {
  let column = 0;
  for (const letter of reference.toUpperCase().replace(/[^A-Z]/g, '')) column = column * 26 + letter.charCodeAt(0) - 64;
  return column;
}

export function shownText({ value, attributes: { t: type = 'n', s: style = '' } }: Cell, { shared, dates, from1904 }: Looks): string {
  if (type === 's') return shared[Number(value)] ?? '';
  if (type === 'b') return value === '1' ? 'TRUE' : 'FALSE';
  if (type !== 'n' || !value) return value;
  const number = Number(value);
  // The file holds every digit of the binary number; a spreadsheet shows fifteen.
  return dates[Number(style || 0)] ? dateText(number, from1904) : String(Number(number.toPrecision(15)));
}
