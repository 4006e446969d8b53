import { decodeOlderText } from './code-page.ts';

/** A table as a file holds it: the first row names the columns. */
export interface Table {
  headers: string[];
  rows: string[][];
}

/** How many rows a screen is shown and a list takes. */
export const mostRows = 5000;

export function _parseCsvBuffer(bytes: Uint8Array, most: number = mostRows): Table {
  const [headers = [], ...rows] = readCsv(decodeText(bytes), most + 1);
  return { headers, rows };
}

/** Text in whichever way spreadsheets write it: UTF-8, UTF-16, else the code page of a country. */
export function decodeText(bytes: Uint8Array): string {
  const [first = 0, second = 0, third, fourth] = bytes;
  // Without its mark, UTF-16 shows by the empty half of each plain letter.
  if ((first === 0xff && second === 0xfe) || (first && !second && third && fourth === 0)) return new TextDecoder('utf-16le').decode(bytes);
  if ((first === 0xfe && second === 0xff) || (!first && second && third === 0 && fourth)) return new TextDecoder('utf-16be').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return decodeOlderText(bytes);
  }
}

const separators = [',', ';', '\t', '|'];

/** Whether a file of any name is a text whose first line has more than one field. */
export function holdsRows(bytes: Uint8Array): boolean {
  const start = decodeText(bytes.subarray(0, 4000));
  // eslint-disable-next-line no-control-regex -- only files that are no text have these
  return !/[\0-\x08\x0e-\x1f]/.test(start) && /^\s*[^\r\n]*[,;\t|]/.test(start);
}

/**
 * Where a comma parts the decimals, spreadsheets part the fields by semicolons or tabs. It is the mark that cuts most of
 * the first lines into as many fields as the heading, and of two such the one that makes more fields.
 */
function separatorOf(text: string): string {
  const lines = text
    .replaceAll(/"[^"]*"/g, '_')
    .split(/[\r\n]+/)
    .filter((line) => line.trim())
    .slice(0, 30);
  // A title above the heading parts nothing.
  const heading = Math.max(
    0,
    lines.findIndex((line) => separators.some((mark) => line.includes(mark))),
  );
  const fits = separators.map((mark) => {
    const [fields = 1, ...below] = lines.slice(heading).map((line) => line.split(mark).length);
    return { mark, fields, alike: below.filter((count) => count === fields).length };
  });
  // A comma stands in many a text, and so is the last guess among equals.
  const [best] = fits
    .filter(({ fields }) => fields > 1)
    .toSorted((a, b) => b.alike - a.alike || b.fields - a.fields || Number(a.mark === ',') - Number(b.mark === ','));
  return best?.mark ?? ',';
}

/**
 * What keeps a spreadsheet from working a text out, or from taking the zeros off a postcode as in `="01234"`, is no part
 * of the text.
 */
const guard = /^'(?=\s*[=+\-@])|^="([^"]*)"$/;

/** A field in quotes may hold commas, line breaks and doubled quotes. */
function readCsv(file: string, most: number): string[][] {
  const [before = '', named] = /^[\r\n]*(?:"?sep=([,;\t|])"?[\r\n]+)?/i.exec(file) ?? [];
  const text = file.slice(before.length);
  const mark = named ?? separatorOf(text.slice(0, 20_000));
  const [inQuotes, ends] = ['[^"]*(?:""[^"]*)*', `[${mark}]|\\r*\\n|\\r|$`];
  // Some programs write a blank after each comma. A quote that no other one closes is a mark of the text there.
  const blanks = ` +(?="${inQuotes}" *(?:${ends}))`;
  const field = new RegExp(`(?:(?:${blanks})?"(${inQuotes})"?)?([^${mark}\\r\\n]*)(${ends})`, 'y');
  const rows: string[][] = [];
  let row: string[] = [];
  let end: string | undefined;
  while (field.lastIndex < text.length && rows.length < most) {
    const [, quoted = '', plain = '', after] = field.exec(text) ?? [];
    row.push((quoted.replaceAll('""', '"') + plain).replace(guard, (_, text: string = '') => text));
    end = after;
    if (!end || end === mark) continue;
    rows.push(row);
    row = [];
  }
  if (end === mark) row.push('');
  return row.length ? [...rows, row] : rows;
}
