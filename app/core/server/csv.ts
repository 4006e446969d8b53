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

/**
 * Older programs write the code page of their country. Western words have single letters beyond ASCII; where these stand in
 * rows, the bytes that occur tell which other script it is.
 */
function codePageOf(bytes: Uint8Array): string {
  const start = bytes.subarray(0, 100_000);
  const text = Buffer.from(start)
    .toString('latin1')
    .replace(/([\x80-\xff])\1+/g, '$1');
  const letters = text.match(/[\x80-\xff]/g) ?? [];
  const isMost = (found: readonly string[] | null, share: number): boolean => (found ?? []).join('').length > letters.length * share;
  if (!isMost(text.match(/[\x80-\xff]{4,}/g), 0.5)) {
    // No Western word has a ³, ¹ or ¿ inside, where Polish ones have ł, ą and ż.
    if (/[a-z][\xb3\xb9\xbf][a-z]/i.test(text)) return 'windows-1250';
    // Spreadsheets on a Mac write é and ü where Windows has Ž and Ÿ, which never follow a small letter.
    const isMac = /[a-z](?:[\x8a\x8c-\x8f\x9f]|[\x87\x88][a-z])/.test(text) && !/[a-z][\xe0-\xff]/.test(text);
    return isMac ? 'macintosh' : 'windows-1252';
  }
  if (isMost(text.match(/[\x81-\x9f]/g), 0.15)) return 'shift_jis';
  if (isMost(text.match(/[\xc0-\xff]/g), 0.85)) return 'windows-1251';
  const korean = new TextDecoder('euc-kr').decode(start).match(/[\uac00-\ud7a3]/g) ?? [];
  return korean.length > letters.length * 0.4 ? 'euc-kr' : 'gb18030';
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
    return new TextDecoder(codePageOf(bytes)).decode(bytes);
  }
}

const separators = [',', ';', '\t', '|'];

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
