import type { AnyRecord } from '#core/shared/records.ts';
import type { Lite } from '../store.ts';
import type { View } from './kept.ts';
import { parseRecord } from './tables.ts';

/** Whole records. */
export const whole: View<AnyRecord> = {
  key: 'whole',
  columns: 'data',
  turn: (id, [data]) => parseRecord(id, data as string),
  copy: copyOf,
};

/** The id and the named fields; a name that can't be one is left out. */
export function projection(names: readonly string[]): View<Lite> {
  const fields = [...new Set(names)].filter((name) => name !== 'id' && /^[a-zA-Z_]\w*$/.test(name));
  return {
    key: fields.join(','),
    columns: fields.map((field) => `json_extract(data, '$.${field}')`).join(', ') || 'NULL',
    where: 'json_valid(data)',
    turn(id, values) {
      const row: Record<string, unknown> = { id };
      for (const [at, field] of fields.entries()) row[field] = values[at];
      return row as Lite;
    },
    copy: (row) => ({ ...row }),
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
