import type { AnyRecord } from '#core/shared/records.ts';
import { hole, type Cells, type Lite } from '../store.ts';
import { pathTo } from './field-sql.ts';
import type { View } from './kept.ts';
import { parseRecord } from './tables.ts';

/** Whole records. */
export const whole: View<AnyRecord> = {
  key: 'whole',
  columns: 'data',
  turn: (id, [data]) => parseRecord(id, data as string),
  copy: copyOf,
};

const longest = 400;
const tooLong = Symbol('a text that stays on disk');
type Short = Record<string, string | number | null | typeof tooLong>;

/** What most readers want of a record: all but its long texts, with the values of a projection. */
const short: View<Short> = {
  key: 'short',
  columns: 'data',
  where: 'json_valid(data)',
  turn(id, [data]) {
    const record = Object(JSON.parse(data as string)) as Record<string, unknown>;
    for (const field in record) {
      let value = record[field];
      if (typeof value === 'boolean') value = Number(value);
      else if (typeof value === 'object' && value) value = JSON.stringify(value);
      record[field] = typeof value === 'string' && value.length > longest ? tooLong : value;
    }
    record['id'] = id;
    return record as Short;
  },
  copy: (row) => row,
  // Whoever opens a window asks for a dozen projections within seconds; then only those stay.
  patience: 0.2,
};

/** The id and the named fields; a field may have any name, as the columns of an import do. */
export function projection(names: readonly string[]): View<Lite> {
  const fields = [...new Set(names)].filter((name) => name && name !== 'id');
  const make = (record: Short): Lite | undefined => {
    const row: Short = { id: record['id'] as string };
    for (const field of fields) {
      const value = (row[field] = record[field] ?? null);
      if (value === tooLong) return undefined;
    }
    return row as Lite;
  };
  return {
    key: JSON.stringify(fields),
    columns: fields.map((field) => `json_extract(data, ${pathTo(field)})`).join(', ') || 'NULL',
    where: 'json_valid(data)',
    turn(id, values) {
      const row: Record<string, unknown> = { id };
      for (const [at, field] of fields.entries()) row[field] = values[at];
      return row as Lite;
    },
    // Every object has some names already, such as "constructor".
    ...(!fields.some((field) => field in {}) && { from: { view: short, make } }),
    copy: (row) => ({ ...row }),
  };
}

/**
 * Each record as the text of a JSON list: its id, then the named fields. A field is given with every name that it may
 * have, of which the first that the record has counts; without a name it is a hole.
 */
export function cells(fields: readonly (readonly string[])[]): View<Cells> {
  const value = (names: readonly string[]): string =>
    names.length ? `coalesce(${names.map((name) => `data -> ${pathTo(name)}`).join(', ')}, 'null')` : `'${hole}'`;
  return {
    key: `cells ${JSON.stringify(fields)}`,
    columns: `'[' || ${['json_quote(id)', ...fields.map(value)].join(" || ',' || ")} || ']'`,
    where: 'json_valid(data)',
    // People come back to a list within the hour, and expect it to be there.
    patience: 10,
    turn: (_id, [text]) => text as string,
    copy: (row) => row,
  };
}

/** A deep copy of a plain JSON value, several times quicker than `structuredClone`. */
export function copyOf<Value>(value: Value): Value {
  if (!value || typeof value !== 'object') return value;
  if (Array.isArray(value)) return value.map(copyOf) as Value;
  const copy = { ...value } as Record<string, unknown>;
  for (const key in copy) {
    const inner = copy[key];
    if (inner && typeof inner === 'object') copy[key] = copyOf(inner);
  }
  return copy as Value;
}
