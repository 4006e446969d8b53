import { dayOrderOf, isUnclearDay, readDay } from '#book/records/shared/read-day.ts';
import { decimalMarkOf, isUnclearAmount, readAmount } from '#book/records/shared/field-format.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { dayAndTime, readValue, unreadable, type Notation, type ValueKind } from '#book/records/shared/typed-field.ts';
import { isBuiltIn, UPLOAD_ENTITY_FIELDS } from './import-definition.ts';

type Row = { [field: string]: string };

export interface Doubt {
  /** What became of it: the row or the cell was left out, or the cell was read in the likelier of two ways. */
  kind: 'nameless' | 'unread' | 'unclear' | 'unclearAmount';
  sentence: string;
}
export interface ReadRow {
  /** Absent when the row is left out. */
  row?: Row;
  doubts: Doubt[];
}
export interface Destination {
  type: string;
  matchKey: string;
  kindOf(field: string): ValueKind | undefined;
}

interface Column extends Notation {
  kind: ValueKind;
  /** One of the app's own fields, whose dates are days; other systems add the time at which a deal closes. */
  isOurs: boolean;
}

/** What databases and spreadsheets write where there is nothing. */
export const saysNothing = (cell: string): boolean =>
  /^\s*(?:NULL|\\N|#(?:N\/A|REF!|VALUE!|NAME\?|DIV\/0!)|[-–—]+|[Nn]\/[Aa])\s*$/.test(cell);

/** What a spreadsheet leaves of a long number, such as that of a phone, in a file of text. */
const isCutShort = (cell: string): boolean => /^\s*\d(?:[.,]\d+)?E\+\d\d\s*$/.test(cell);

/** Enough to tell how a column is written, and few enough to be looked at in one step. */
const cellsLookedAt = 1000;

/** What a column holds by its cells alone: days, or figures with a comma before the decimals, which lists could not tell from text. */
function kindByCells(cells: readonly string[]): ValueKind | undefined {
  if (cells.every((cell) => /\d{4}/.test(cell) && readDay(dayAndTime(cell)[0]))) return 'date';
  const areFigures =
    decimalMarkOf(cells) === ',' && cells.every((cell) => /^[-+\d.,'’ ]+$/.test(cell) && readAmount(cell, ',') !== undefined);
  return areFigures ? 'number' : undefined;
}

/** The fields whose cells are amounts or days, each with the notation that its column shows. */
function columnsOf(rows: readonly Row[], { type, kindOf }: Destination): Map<string, Column> {
  const samples = new Map<string, Set<string>>();
  for (const row of rows)
    for (const field in row) {
      const cells = samples.get(field) ?? samples.set(field, new Set()).get(field)!;
      if (cells.size < cellsLookedAt) cells.add(row[field]!);
    }
  const columns = new Map<string, Column>();
  for (const [field, sample] of samples) {
    const cells = [...sample];
    const kind = kindOf(field) ?? kindByCells(cells);
    if (!kind) continue;
    const notation = kind === 'date' ? { order: dayOrderOf(cells.map((cell) => dayAndTime(cell)[0])) } : { mark: decimalMarkOf(cells) };
    // A column of the user's own that is called "Budget" may well hold words.
    const isOwn = !isBuiltIn(type) || !UPLOAD_ENTITY_FIELDS[type].fields.includes(field);
    if (isOwn && cells.filter((cell) => readValue(field, kind, cell, notation) === undefined).length > cells.length / 2) continue;
    columns.set(field, { kind, isOurs: !isOwn, ...notation });
  }
  // One that doesn't show it, as with `1.200` employees, is written like the rest of the file.
  const [mark, other] = new Set([...columns.values()].flatMap((column) => column.mark ?? []));
  if (mark && !other) for (const column of columns.values()) if (column.kind !== 'date') column.mark ??= mark;
  // Nor are days written in two ways; and where a comma parts the decimals, the day comes first.
  const [order, otherOrder] = new Set([...columns.values()].flatMap((column) => column.order ?? []));
  const usual = order ?? (mark === ',' && !other ? 'day first' : undefined);
  if (usual && !otherOrder) for (const column of columns.values()) if (column.kind === 'date') column.order ??= usual;
  return columns;
}

/** A row holds texts. One like `1.125` would be unclear again, and gets a fourth decimal. */
const asText = (value: string | number): string =>
  typeof value === 'number' && readAmount(`${value}`) === undefined ? `${value}0` : `${value}`;

/** Reads the rows of a file, given all of them: amounts and days get the one form in which they are stored. */
export function rowReader(rows: readonly Row[], destination: Destination): (row: Row) => ReadRow {
  const { type, matchKey } = destination;
  const columns = columnsOf(rows, destination);
  return (said) => {
    const isCalled = displayName(type, said) || said[matchKey];
    const given = !isCalled && matchKey === 'name' && said['address'] ? { ...said, name: said['address'] } : said;
    const isNamed = isCalled || given['name'] || (type === 'company' && given['companyUrl']);
    if (!isNamed) return { doubts: [{ kind: 'nameless', sentence: 'it has no name, and is left out' }] };
    const row = { ...given };
    const doubts: Doubt[] = [];
    for (const [field, text] of Object.entries(given)) {
      if (columns.has(field) || !isCutShort(text)) continue;
      delete row[field];
      doubts.push({ kind: 'unread', sentence: `${unreadable('number', text)}, and is left out` });
    }
    for (const [field, column] of columns) {
      const text = given[field];
      if (!text) continue;
      const value = readValue(field, column.kind, text, column);
      if (value === undefined) {
        delete row[field];
        doubts.push({ kind: 'unread', sentence: `${unreadable(column.kind, text)}, and is left out` });
        continue;
      }
      row[field] = column.kind === 'date' && column.isOurs ? String(value).slice(0, 10) : asText(value);
      if (column.kind === 'date' && !column.order && isUnclearDay(dayAndTime(text)[0]))
        doubts.push({
          kind: 'unclear',
          sentence: `“${text}” is read as ${nearDay(row[field].slice(0, 10))}, but day and month may be the other way round`,
        });
      if (column.kind === 'currency' && column.mark && isUnclearAmount(text, column.mark))
        doubts.push({
          kind: 'unclearAmount',
          sentence: `“${text}” is read as ${value}, as its column is written, but may be ${Number(text.replace(/\D/g, '')).toLocaleString('en-US')}`,
        });
    }
    return { row, doubts };
  };
}
