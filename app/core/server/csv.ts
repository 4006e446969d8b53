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

/** Text in whichever way spreadsheets write it: UTF-8, UTF-16 with its mark, else the Western code page. */
export function decodeText(bytes: Uint8Array): string {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return new TextDecoder('utf-16le').decode(bytes);
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return new TextDecoder('utf-16be').decode(bytes);
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

/** Where a comma parts the decimals, spreadsheets part the fields by semicolons or tabs: the first line shows it. */
function separatorOf(text: string): string {
  const [first = ''] = text.replaceAll(/"[^"]*"/g, '').split('\n', 1);
  return [',', ';', '\t'].find((mark) => first.includes(mark)) ?? ',';
}

/** A field in quotes may hold commas, line breaks and doubled quotes. */
function readCsv(text: string, most: number): string[][] {
  const mark = separatorOf(text.slice(0, 20_000));
  const field = new RegExp(`(?:"([^"]*(?:""[^"]*)*)"?)?([^${mark}\\n]*)(${mark}|\\n|$)`, 'y');
  const rows: string[][] = [];
  let row: string[] = [];
  let end: string | undefined;
  while (field.lastIndex < text.length && rows.length < most) {
    const [, quoted = '', plain = '', after] = field.exec(text) ?? [];
    row.push(quoted.replaceAll('""', '"') + plain.replaceAll('\r', ''));
    end = after;
    if (end !== '\n') continue;
    rows.push(row);
    row = [];
  }
  if (end === mark) row.push('');
  return row.length ? [...rows, row] : rows;
}
