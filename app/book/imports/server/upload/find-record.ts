import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import type { Table } from '#core/shared/records.ts';
import { isNamedBySite } from '#book/companies/shared/named-by-site.ts';
import { text } from '#book/records/shared/first-text.ts';
import type { Fields } from '#book/records/shared/first-text.ts';
import { identityOf, isOutsideId, type Identity } from '../../shared/identity.ts';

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

/** A record as a row leaves it: the row counts, but the record keeps the key that it is known by, unless that is only its website's name. */
export function withRow<Record extends Fields>(record: Record, row: Fields, matchKey: string): Record {
  if (row[matchKey] && isNamedBySite(record)) return { ...record, ...row, name: row[matchKey], _namedBySite: undefined };
  const known = text(record[matchKey]);
  const isKey = known && (matchKey !== 'email' || known.includes('@'));
  return { ...record, ...row, ...(isKey && { [matchKey]: record[matchKey] }) };
}

interface KeyIndex {
  /** Takes in a record, or what a row adds to one that is here. */
  keep(id: string, row: Fields): void;
  at(key: string): ReadonlySet<string>;
  /** What is known of a record that has keys. */
  of(id: string): Fields;
}
const nobody: ReadonlySet<string> = new Set();

/** Where records stand by their keys: only those that some row asks for, however large the book is. */
function makeKeyIndex(identity: Identity, matchKey: string, asked: ReadonlySet<string>): KeyIndex {
  const known = new Map<string, Fields>();
  const byKey = new Map<string, Set<string>>();
  const keysOf = (record: Fields): string[] => {
    const keys = identity.kept(record);
    return (keys.length ? keys : ['']).filter((key) => asked.has(key));
  };
  return {
    at: (key) => byKey.get(key) ?? nobody,
    of: (id) => known.get(id) ?? {},
    keep(id, row) {
      const before = known.get(id);
      const record = before ? withRow(before, row, matchKey) : row;
      const keys = keysOf(record);
      for (const key of before ? keysOf(before) : []) byKey.get(key)?.delete(id);
      for (const key of keys) byKey.set(key, (byKey.get(key) ?? new Set()).add(id));
      if (before || keys.length) known.set(id, record);
    },
  };
}

/**
 * Rows and records are compared by their keys. Where a key tells nothing, because there is none or because it stands for
 * several records, all values must be the same: so no two rows of one name become one record, and none comes in twice.
 */
export async function makeFinder({ store }: App, type: Table, matchKey: string, rows: readonly Fields[]): Promise<Finder> {
  const identity = identityOf(type, matchKey);
  const keysOf = (row: Fields): string[] => {
    const keys = identity.asked(row);
    return keys.length ? keys : [''];
  };
  const fields = new Set<string>();
  const asked = new Set<string>();
  const inFile = new Map<string, number>();
  await eachInSteps(rows, (row) => {
    const keys = keysOf(row);
    for (const field of Object.keys(row)) fields.add(field);
    for (const key of keys) asked.add(key);
    inFile.set(keys[0]!, (inFile.get(keys[0]!) ?? 0) + 1);
  });

  const index = makeKeyIndex(identity, matchKey, asked);
  await eachInSteps(await store.findLiteSoon(type, identity.fields), (record) => index.keep(record.id, record));

  const tellsNothing = (key: string): boolean =>
    !key || (identity.isVague === true && !isOutsideId(key) && ((inFile.get(key) ?? 0) > 1 || index.at(key).size > 1));
  const valuesOf = (record: Fields): string => JSON.stringify([...fields].map((field) => text(record[field])));
  const byValues = new Map<string, string>();
  await eachInSteps(
    [...inFile.keys()].filter(tellsNothing).flatMap((key) => [...index.at(key)]),
    (id) => {
      byValues.set(valuesOf((store.get(type, id) ?? {}) as Fields), id);
    },
  );

  /** The record that has a key. Where several have it, or several rows, as those of a couple with one address, it must fit the row. */
  const idAt = (key: string, row: Fields): string | undefined => {
    const ids = [...index.at(key)].filter((id) => isOutsideId(key) || !identity.areTwo?.(row, index.of(id)));
    const isShared = !isOutsideId(key) && (ids.length > 1 || (inFile.get(key) ?? 0) > 1);
    return isShared && identity.mayMean ? ids.find((id) => identity.mayMean!(row, index.of(id))) : ids[0];
  };

  const found = new Set<string>();
  /** By a weaker key: a record that no other row means, or means more surely. */
  const unclaimedAt = (key: string): string | undefined =>
    [...index.at(key)].find((id) => !found.has(id) && !inFile.has(identity.kept(index.of(id))[0]!));

  return {
    find(row) {
      const keys = keysOf(row);
      if (tellsNothing(keys[0]!)) {
        const id = byValues.get(valuesOf(row));
        return id ? { id, via: 'all values' } : undefined;
      }
      for (const key of keys) {
        const id = identity.isVague && key !== keys[0] ? unclaimedAt(key) : idAt(key, row);
        if (id) return { id, via: key.slice(0, key.indexOf(' ')) };
      }
      return undefined;
    },
    add(id, row) {
      found.add(id);
      index.keep(id, row);
      byValues.set(valuesOf(row), id);
    },
  };
}
