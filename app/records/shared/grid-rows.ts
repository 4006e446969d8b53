import type { AnyRecord, Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** A record's id and then its values, in the order of the fields asked for; null where it has none. */
export type GridRow = [id: string, ...values: unknown[]];

/**
 * What a grid shows of every record of a type, the counted fields too: a small part of what the whole records weigh.
 * `fields` is a JSON list of names. Each row stands on a line of its own, so that a long list can be read as it comes.
 */
export const gridRows: Route<{ type: Table; fields: string }, { ok: true; rows: GridRow[] }> = route('GET', '/api/grid/rows');

/** Makes a record of a row that was asked for with these fields. */
export function recordOf(fields: readonly string[], [id, ...values]: GridRow): AnyRecord {
  const record: AnyRecord = { id };
  for (const [at, value] of values.entries()) if (value !== null) record[fields[at]!] = value;
  return record;
}
