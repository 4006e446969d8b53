import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Table } from '#core/shared/records.ts';
import { text } from '#records/shared/first-text.ts';
import type { Fields } from '#records/shared/record-texts.ts';
import { identityOf } from './identity.ts';

export interface Match {
  id: string;
  /** What they share. */
  via: string;
}
export interface Finder {
  /** The record that a row stands for: one on file, or one that an earlier row made. */
  find(row: Fields): Match | undefined;
  /** What the row says of its record finds it from now on. */
  add(id: string, row: Fields): void;
}

/** A record as a row leaves it: the row counts, but the record keeps the key that it is known by. */
export function withRow<Record extends Fields>(record: Record, row: Fields, matchKey: string): Record {
  return { ...record, ...row, ...(text(record[matchKey]) && { [matchKey]: record[matchKey] }) };
}

/**
 * Rows and records are compared by their keys. Where a key tells nothing, because there is none or because it stands for
 * several records, all values must be the same: so no two rows of one name become one record, and none comes in twice.
 */
export async function makeFinder({ store }: App, type: Table, matchKey: string, rows: readonly Fields[]): Promise<Finder> {
  const identity = identityOf(type, matchKey);
  const known = new Map<string, Fields>();
  const byKey = new Map<string, Set<string>>();
  const byValues = new Map<string, string>();
  const asked = new Set<string>();
  const inFile = new Map<string, number>();
  const fields = new Set<string>();

  /** Only what some row asks for is kept, however large the book is. */
  const keysOf = (record: Fields): string[] => {
    const keys = identity.kept(record);
    return (keys.length ? keys : ['']).filter((key) => asked.has(key));
  };
  const keep = (id: string, row: Fields): void => {
    const before = known.get(id);
    const record = before ? withRow(before, row, matchKey) : row;
    const keys = keysOf(record);
    for (const key of before ? keysOf(before) : []) byKey.get(key)?.delete(id);
    for (const key of keys) byKey.set(key, (byKey.get(key) ?? new Set()).add(id));
    if (before || keys.length) known.set(id, record);
  };
  const firstKey = (row: Fields): string => identity.asked(row)[0] ?? '';
  const tellsNothing = (key: string): boolean => !key || (identity.isVague === true && ((inFile.get(key) ?? 0) > 1 || (byKey.get(key)?.size ?? 0) > 1));
  const valuesOf = (record: Fields): string => JSON.stringify([...fields].map((field) => text(record[field])));

  await eachInSteps(rows, (row) => {
    for (const field of Object.keys(row)) fields.add(field);
    const keys = identity.asked(row);
    for (const key of keys.length ? keys : ['']) asked.add(key);
    inFile.set(keys[0] ?? '', (inFile.get(keys[0] ?? '') ?? 0) + 1);
  });
  await store.findLiteWarm(type, identity.fields);
  await eachInSteps(store.findLite(type, identity.fields), (record) => keep(record.id, record));
  await eachInSteps([...inFile.keys()].filter(tellsNothing).flatMap((key) => [...(byKey.get(key) ?? [])]), (id) => {
    byValues.set(valuesOf((store.get(type, id) ?? {}) as Fields), id);
  });

  return {
    find(row) {
      if (tellsNothing(firstKey(row))) {
        const id = byValues.get(valuesOf(row));
        return id === undefined ? undefined : { id, via: 'all values' };
      }
      for (const key of identity.asked(row)) {
        const [id] = byKey.get(key) ?? [];
        if (id) return { id, via: key.slice(0, key.indexOf(' ')) };
      }
      return undefined;
    },
    add(id, row) {
      keep(id, row);
      byValues.set(valuesOf(row), id);
    },
  };
}
