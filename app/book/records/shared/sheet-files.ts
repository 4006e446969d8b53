import { xmlText } from '#core/shared/xml-text.ts';
import { onTheClock } from './calendar-day.ts';
import { cellText } from './cell-value.ts';

/** One list of records as it leaves the app. */
export interface Sheet {
  name: string;
  headings: string[];
  rows: unknown[][];
}

/**
 * What a spreadsheet would work out, and so ask other programs and addresses for, whatever the language of its functions: a
 * telephone number or a handle is none.
 */
const formula = /^\s*(?:=|[+\-@].*(?:\p{L}\s*\(|[|!]))/isu;

/** What a value says outside the app. */
const written = (value: unknown): string => cellText(onTheClock(value));

/** What parts the fields of a row. */
export type CsvMark = (typeof csvMarks)[number];
export const csvMarks = [',', ';'] as const;

/**
 * The mark that spreadsheets on this system expect: where a comma parts the decimals, they would put a row with commas into one
 * cell. A page tells it to the server, which may have been started without the user's language.
 */
export function systemMark(locale?: string): CsvMark {
  return new Intl.NumberFormat(locale).format(1.5).includes(',') ? ';' : ',';
}

/** With a comma for its decimals; three of them could be read as thousands. */
const withComma = (figure: string): string => figure.replace('.', ',').replace(/,\d{3}$/, '$&0');

export function csvCell(value: unknown, mark: CsvMark = ','): string {
  const shown = mark === ';' && typeof value === 'number' ? withComma(written(value)) : written(value);
  const text = formula.test(shown) ? `'${shown}` : shown;
  return /["\n\r]/.test(text) || text.includes(mark) ? `"${text.replaceAll('"', '""')}"` : text;
}

export const csvRow = (row: readonly unknown[], mark: CsvMark = ','): string =>
  `${row.map((value) => csvCell(value, mark)).join(mark)}\r\n`;

const rowsInPiece = 100;

/** A file in pieces, so that whoever writes a long one can do other work between them, and never holds it as one text. */
export type Pieces = Iterable<string>;

function* inPieces(rows: readonly unknown[][], write: (row: readonly unknown[]) => string): Pieces {
  for (let from = 0; from < rows.length; from += rowsInPiece)
    yield rows
      .slice(from, from + rowsInPiece)
      .map(write)
      .join('');
}

/** The mark at the beginning tells spreadsheets that the text is UTF-8. */
export function* csvPieces({ headings, rows }: Sheet, mark: CsvMark = ','): Pieces {
  yield `\uFEFF${csvRow(headings, mark)}`;
  yield* inPieces(rows, (row) => csvRow(row, mark));
}

export const toCsv = (sheet: Sheet, mark?: CsvMark): string => [...csvPieces(sheet, mark)].join('');

export function* markdownPieces(sheets: readonly Sheet[]): Pieces {
  const cell = (value: unknown): string =>
    written(value)
      .replaceAll('|', '\\|')
      .replace(/\s*\n\s*/g, ' ');
  const line = (row: readonly unknown[]): string => `| ${row.map(cell).join(' | ')} |\n`;
  for (const [at, { name, headings, rows }] of sheets.entries()) {
    yield `${at ? '\n' : ''}## ${name}\n\n${line(headings)}${line(headings.map(() => '---'))}`;
    yield* inPieces(rows, line);
  }
}

/** The most characters that a cell of a workbook takes. */
export const longestCell = 32_767;

/** The names of the lists with a text of which a workbook holds only the beginning. */
export function listsCut(sheets: readonly Sheet[]): string[] {
  const isCut = (value: unknown): boolean => typeof value === 'string' && value.length > longestCell;
  return sheets.flatMap(({ name, rows }) => (rows.some((row) => row.some(isCut)) ? name : []));
}

/** A day or time as workbooks count them, in days since 1899-12-30, with its style. Those before March 1900 they count differently. */
function dayCell(text: string): string {
  const [, day = '', time] = /^(\d{4}-\d\d-\d\d)(?: (\d\d:\d\d))?$/.exec(text) ?? [];
  const at = day < '1900-03-01' ? NaN : Date.parse(`${day}T${time ?? '00:00'}Z`);
  // 30 February is read as a day in March.
  if (Number.isNaN(at) || !new Date(at).toISOString().startsWith(day)) return '';
  return `<c s="${time ? 2 : 1}"><v>${at / 86_400_000 + 25_569}</v></c>`;
}

function xlsxCell(value: unknown): string {
  if (typeof value === 'number' && Number.isFinite(value)) return `<c><v>${value}</v></c>`;
  const text = written(value).slice(0, longestCell);
  const day = dayCell(text);
  if (day) return day;
  return text ? `<c t="inlineStr"><is><t xml:space="preserve">${xmlText(text)}</t></is></c>` : '<c/>';
}

const head = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>';
const main = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const relations = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const packages = 'http://schemas.openxmlformats.org/package/2006';
const format = 'application/vnd.openxmlformats-officedocument.spreadsheetml';

function* sheetXml({ headings, rows }: Sheet): Pieces {
  // A time is wider than a column usually is, and would show as a row of #.
  const widths = headings.length ? `<cols><col min="1" max="${headings.length}" width="18" customWidth="1"/></cols>` : '';
  yield `${head}<worksheet xmlns="${main}">${widths}<sheetData>`;
  yield* inPieces([headings, ...rows], (row) => `<row>${row.map(xlsxCell).join('')}</row>`);
  yield '</sheetData></worksheet>';
}

/** A cell is plain, a day or a time; the last two are shown as the reader's country writes them. */
const styles = `${head}<styleSheet xmlns="${main}"><fonts count="1"><font/></fonts><fills count="2"><fill><patternFill patternType="none"/></fill><fill><patternFill patternType="gray125"/></fill></fills><borders count="1"><border/></borders><cellStyleXfs count="1"><xf/></cellStyleXfs><cellXfs count="3"><xf/><xf numFmtId="14" applyNumberFormat="1"/><xf numFmtId="22" applyNumberFormat="1"/></cellXfs><cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles></styleSheet>`;

/** At most 31 characters, without those that the format keeps for itself, and each once. */
function sheetNames(sheets: Sheet[]): string[] {
  const used = new Set<string>();
  return sheets.map(({ name }, at) => {
    const plain = name.replace(/[[\]:*?/\\]/g, ' ').slice(0, 31) || `Sheet ${at + 1}`;
    const own = used.has(plain.toLowerCase()) ? `${plain.slice(0, 27)} ${at + 1}` : plain;
    used.add(own.toLowerCase());
    return own;
  });
}

/** The files that make an Excel workbook once they are zipped, by their paths; it has a sheet for each list. */
export function workbookFiles(sheets: Sheet[]): { [path: string]: Pieces } {
  const names = sheetNames(sheets);
  const list = names.map((name, at) => `<sheet name="${xmlText(name)}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`).join('');
  const links = names
    .map((_, at) => `<Relationship Id="rId${at + 1}" Type="${relations}/worksheet" Target="worksheets/sheet${at + 1}.xml"/>`)
    .join('');
  const types = names
    .map((_, at) => `<Override PartName="/xl/worksheets/sheet${at + 1}.xml" ContentType="${format}.worksheet+xml"/>`)
    .join('');
  const files = {
    '[Content_Types].xml': `${head}<Types xmlns="${packages}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Override PartName="/xl/workbook.xml" ContentType="${format}.sheet.main+xml"/><Override PartName="/xl/styles.xml" ContentType="${format}.styles+xml"/>${types}</Types>`,
    '_rels/.rels': `${head}<Relationships xmlns="${packages}/relationships"><Relationship Id="rId1" Type="${relations}/officeDocument" Target="xl/workbook.xml"/></Relationships>`,
    'xl/workbook.xml': `${head}<workbook xmlns="${main}" xmlns:r="${relations}"><sheets>${list}</sheets></workbook>`,
    'xl/_rels/workbook.xml.rels': `${head}<Relationships xmlns="${packages}/relationships">${links}<Relationship Id="rId${sheets.length + 1}" Type="${relations}/styles" Target="styles.xml"/></Relationships>`,
    'xl/styles.xml': styles,
  };
  return {
    ...Object.fromEntries(Object.entries(files).map(([path, text]) => [path, [text]])),
    ...Object.fromEntries(sheets.map((sheet, at) => [`xl/worksheets/sheet${at + 1}.xml`, sheetXml(sheet)])),
  };
}
