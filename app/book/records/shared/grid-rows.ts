import type { AnyRecord, Table } from '#core/shared/records.ts';
import { route, type Route } from '#core/shared/route.ts';

/** A record's id and then its values; null where it has none. */
export type GridRow = [id: string, ...values: unknown[]];
export interface GridRows {
  ok: true;
  /** What the values of each row stand for: the fields as they were asked for. */
  fields: string[];
  rows: GridRow[];
}

/**
 * What a grid shows of every record of a type, the counted fields too: a small part of what the whole records weigh.
 * `fields` is a JSON list of names. Each row stands on a line of its own, so that a long list can be read as it comes.
 */
export const gridRows: Route<{ type: Table; fields: string }, GridRows> = route('GET', '/api/grid/rows');

export function recordsOf({ fields, rows }: Pick<GridRows, 'fields' | 'rows'>): AnyRecord[] {
  return rows.map(([id, ...values]) => {
    const record: AnyRecord = { id };
    for (const [at, value] of values.entries()) if (value !== null) record[fields[at]!] = value;
    return record;
  });
}
