import { dateText } from './parts.ts';
import { readXml } from './xml.ts';

export interface Looks {
  shared: readonly string[];
  dates: readonly boolean[];
  from1904: boolean;
}

/** A sheet's rows as people see them: every cell a text, an empty one an empty text. */
export function readSheet(xml: string, looks: Looks): string[][] {
  const rows: string[][] = [];
  let cell: { readonly [name: string]: string } = {};
  let column = 0;
  let value = '';
  let inValue = false;
  for (const { name, closes, attributes, text } of readXml(xml)) {
    if (!name) value += inValue ? text : '';
    else if (name === 'v' || name === 't') inValue = !closes;
    else if (name === 'row' && !closes) {
      rows.push([]);
      column = 0;
    } else if (name === 'c' && !closes) {
      cell = attributes;
      column = attributes['r'] ? columnOf(attributes['r']) : column + 1;
      value = '';
    } else if (name === 'c') {
      const row = rows.at(-1)!;
      while (row.length < column - 1) row.push('');
      row[column - 1] = shownText(value, cell, looks);
    }
  }
  return rows;
}

/** The place of a column by its letters: `A1` is 1, `AB7` is 28. */
function columnOf(reference: string): number {
  let column = 0;
  for (const letter of reference.toUpperCase().replace(/[^A-Z]/g, '')) column = column * 26 + letter.charCodeAt(0) - 64;
  return column;
}

function shownText(value: string, { t: type = 'n', s: style = '' }: { readonly [name: string]: string }, { shared, dates, from1904 }: Looks): string {
  if (type === 's') return shared[Number(value)] ?? '';
  if (type === 'b') return value === '1' ? 'TRUE' : 'FALSE';
  if (type !== 'n' || !value) return value;
  const number = Number(value);
  // The file holds every digit of the binary number; a spreadsheet shows fifteen.
  return dates[Number(style || 0)] ? dateText(number, from1904) : String(Number(number.toPrecision(15)));
}
