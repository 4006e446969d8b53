import type { Shown } from './dates.ts';
import { readXml, type Piece } from './xml.ts';

/** What a new value must know of its workbook. */
export interface Looks {
  /** For each style, what it shows a number as. */
  shown: readonly Shown[];
  from1904: boolean;
}

/** A cell as the file holds it, and where. */
export interface Cell {
  /** From 1. */
  column: number;
  attributes: Piece['attributes'];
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
  for (const { name, closes, attributes, start, end } of readXml(xml)) {
    if (name === 'f' && cell) cell.hasFormula = true;
    else if (name === 'row' && !closes) row = { attributes, start, inside: end, end, cells: [] };
    else if (name === 'row' && row) yield { ...row, end };
    else if (name === 'c' && closes && cell) cell.end = end;
    else if (name === 'c' && row) {
      const column = attributes['r'] ? columnOf(attributes['r']) : (row.cells.at(-1)?.column ?? 0) + 1;
      row.cells.push((cell = { column, attributes, hasFormula: false, start, end }));
    }
  }
}

/** The place of a column by its letters: `A1` is 1, `AB7` is 28. */
function columnOf(reference: string): number {
  let column = 0;
  for (const letter of reference.toUpperCase().replace(/[^A-Z]/g, '')) column = column * 26 + letter.charCodeAt(0) - 64;
  return column;
}
