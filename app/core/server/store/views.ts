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

/** The id and the named fields; a field may have any name, as the columns of an import do. */
export function projection(names: readonly string[]): View<Lite> {
  const fields = [...new Set(names)].filter((name) => name && name !== 'id');
  return {
    key: JSON.stringify(fields),
    columns: fields.map((field) => `json_extract(data, ${pathTo(field)})`).join(', ') || 'NULL',
    where: 'json_valid(data)',
    turn(id, values) {
      const row: Record<string, unknown> = { id };
      for (const [at, field] of fields.entries()) row[field] = values[at];
      return row as Lite;
    },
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
    turn: (id, [text]) => ({ id, text: text as string }),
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
