import { readAmount } from '#book/records/shared/field-format.ts';

/** One row of a computed table: the text of each cell, by its column's key. */
export type Row = { [key: string]: string };
export interface Column {
  key: string;
  label?: string;
  /** Worked out for each row from its other cells; empty for a column that is typed. */
  formula?: string;
}
export interface Table {
  cols: Column[];
  rows: Row[];
}

/** The number that a cell is, or begins with, whatever currency signs and commas stand in it: `1.250,50 €` is 1250.5. */
export function leadingNumber(cell: unknown): number | undefined {
  const text = String(cell ?? '');
  // Bookkeepers write what is below zero in brackets.
  const [, owed] = /^\s*\(([^()+-]+)\)\s*$/.exec(text) ?? [];
  const debt = owed && readAmount(owed);
  if (debt) return -debt;
  // `5m` is a length here, and no five million; `$5m` is.
  const amount = /^[^\p{Sc}]*\d ?(?:[bm]|bn|mm)$/iu.test(text.trim()) ? undefined : readAmount(text);
  const number = amount ?? parseFloat(text.replace(/[\p{Sc},]/gu, ''));
  return Number.isFinite(number) ? number : undefined;
}

const operators = {
  '+': (a: number, b: number) => a + b,
  '-': (a: number, b: number) => a - b,
  '*': (a: number, b: number) => a * b,
  '/': (a: number, b: number) => (b === 0 ? 0 : a / b),
};
type Operator = keyof typeof operators;

/** Works out a formula over the cells of a row. What it can't read counts as 0 or ends it; it never fails. */
export function _ccFormulaEval(formula: string, row: Row): number {
  let at = 0;
  const skip = (): string => {
    while (formula[at] === ' ' || formula[at] === '\t') at += 1;
    return formula[at] ?? '';
  };
  const take = (pattern: RegExp): string => {
    pattern.lastIndex = at;
    const found = pattern.exec(formula)?.[0] ?? '';
    at += found.length;
    return found;
  };
  function factor(): number {
    const mark = skip();
    if (mark === '(') {
      at += 1;
      const inner = sum();
      if (skip() === ')') at += 1;
      return inner;
    }
    if (mark === '-') {
      at += 1;
      return -factor();
    }
    const digits = take(/[\d.]+/y);
    if (digits) return parseFloat(digits) || 0;
    const name = take(/[A-Za-z_]\w*/y);
    if (name) return (Object.hasOwn(row, name) && leadingNumber(row[name])) || 0;
    at += 1;
    return 0;
  }
  function chain(next: () => number, signs: string): number {
    let value = next();
    for (let sign = skip(); sign && signs.includes(sign); sign = skip()) {
      at += 1;
      value = operators[sign as Operator](value, next());
    }
    return value;
  }
  const product = (): number => chain(factor, '*/');
  const sum = (): number => chain(product, '+-');
  try {
    const value = formula ? sum() : 0;
    return Number.isFinite(value) ? value : 0;
  } catch {
    return 0;
  }
}

/** A key that reads as a name in formulas, and that none of the columns has. */
export function _ccKeyFor(label: string, columns: readonly { key: string }[]): string {
  const words = (label || 'col')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '_')
    .replace(/_+/g, '_');
  const key = /^(\d|$)/.test(words) ? `c_${words}` : words;
  const taken = new Set(columns.map((column) => column.key));
  let free = key;
  for (let count = 2; taken.has(free); count += 1) free = `${key}_${count}`;
  return free;
}

/** A number as people type it in a formula, `1,19`, `$1,200` or `19%`, as formulas have them. */
function plainNumber(typed: string, digits: string, percent: string): string {
  const number = readAmount(digits);
  if (number === undefined) return typed;
  return String(percent ? Number((number / 100).toPrecision(12)) : number);
}

/** A formula as people type it, `= Qty * Unit price * 1,19`, with the keys of the columns that it names. */
export function typedFormula(text: string, columns: readonly Column[]): string {
  const names = columns.flatMap(({ key, label }) =>
    [label?.trim() ?? '', key].filter((name) => /[^\d.]/.test(name)).map((name) => ({ name, key })),
  );
  const keys = new Map(names.map(({ name, key }) => [name.toLowerCase(), key]));
  const longestFirst = [...keys.keys()].toSorted((a, b) => b.length - a.length).map((name) => name.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'));
  const named = new RegExp(`(?<![\\p{L}\\p{N}_.])(?:${longestFirst.join('|')})(?![\\p{L}\\p{N}_])`, 'giu');
  return text
    .trim()
    .replace(/^=\s*/, '')
    .replace(named, (name) => keys.get(name.toLowerCase()) ?? name)
    .replace(/(?<![\w.])\p{Sc}?(\d(?:[\d.,]*\d)?)( ?%)?/gu, plainNumber);
}

/** The table that a text card holds; null for any other text. */
export function _ccTableParse(text: unknown): Table | null {
  if (typeof text !== 'string' || !text.trimStart().startsWith('{')) return null;
  try {
    const { table } = JSON.parse(text) as { table?: Partial<Table> };
    return table && Array.isArray(table.cols) && Array.isArray(table.rows) ? (table as Table) : null;
  } catch {
    return null;
  }
}

/** Finds a column in formulas. */
const named = (key: string): RegExp => new RegExp(`(?<![\\w.])${key.replace(/[^\w]/g, '\\$&')}(?!\\w)`, 'g');

/** The columns whose formulas name another. */
export const workedOutWith = (key: string, cols: Table['cols']): Table['cols'] =>
  cols.filter(({ formula = '' }) => formula.search(named(key)) >= 0);

/** Its cells go too: another column of that name would show them. */
export function dropColumn({ cols, rows }: Table, index: number): void {
  if (cols.length < 2) return;
  for (const { key } of cols.splice(index, 1)) for (const row of rows) delete row[key];
}

/** Gives a column another label, and with it another key, under which its cells and all formulas find it again. */
export function relabel({ cols, rows }: Table, index: number, label: string): void {
  const column = cols[index];
  if (!column) return;
  const before = column.key;
  column.label = label;
  column.key = _ccKeyFor(label, cols.toSpliced(index, 1));
  if (column.key === before) return;
  for (const other of cols) if (other.formula) other.formula = other.formula.replace(named(before), column.key);
  for (const row of rows) {
    if (!Object.hasOwn(row, before)) continue;
    row[column.key] = row[before]!;
    delete row[before];
  }
}
