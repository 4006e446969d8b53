import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Write } from '#core/server/store.ts';
import { inThread } from '#core/server/thread.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { keysToKeep } from '#book/contacts/shared/same-person.ts';
import type { DuplicatesJob } from './duplicates-thread.ts';
import { hashOf, isPersonType, personOf, rowLimit, type PersonType } from './person-places.ts';

export interface PersonIndex {
  /** The records kept under any of the keys, and perhaps some that are not; `most` at most. */
  find(type: PersonType, keys: readonly string[], most?: number): Promise<AnyRecord[]>;
  noteWrite(write: Write): void;
}
export const personIndex: Service<PersonIndex> = service('person index');

/** The people of one type: those on file when the server first asked, and those written since. */
interface Known {
  places: Promise<Float64Array>;
  written: Map<number, Set<string>>;
}

/**
 * Finds people by the keys of their names and addresses, so that a check costs a few indexed reads however large the
 * book is. A key that no longer fits its person stays: whoever asks compares the people themselves.
 */
export function makePersonIndex({ store }: App): PersonIndex {
  const known = new Map<PersonType, Known>();

  function knownOf(type: PersonType): Known {
    const have = known.get(type);
    if (have) return have;
    store.ensureTable(type);
    const job: DuplicatesJob = { op: 'people', path: store.path, type };
    const places = inThread<DuplicatesJob, Float64Array>(new URL('./duplicates-thread.ts', import.meta.url), job);
    places.catch(() => known.delete(type));
    const made = { places, written: new Map() };
    known.set(type, made);
    return made;
  }

  return {
    async find(type, keys, most = Infinity) {
      const { places, written } = knownOf(type);
      const sorted = await places;
      const rows = new Set<number>();
      const ids = new Set<string>();
      for (const hash of keys.map(hashOf)) {
        addRowsAt(sorted, hash, rows);
        for (const id of written.get(hash) ?? []) ids.add(id);
      }
      if (!rows.size && !ids.size) return [];
      const sql = `SELECT data FROM ${type} WHERE rowid IN (SELECT value FROM json_each(?)) OR id IN (SELECT value FROM json_each(?))`;
      return store
        .rawAll<{ data: string }>(sql, [JSON.stringify([...rows].slice(0, most)), JSON.stringify([...ids].slice(0, most))])
        .map(({ data }) => JSON.parse(data) as AnyRecord);
    },
    noteWrite({ table, action, record }) {
      const written = action !== 'delete' && isPersonType(table) ? known.get(table)?.written : undefined;
      if (!written) return;
      for (const hash of keysToKeep(personOf(record)).map(hashOf)) written.set(hash, (written.get(hash) ?? new Set()).add(record.id));
    },
  };
}

function addRowsAt(sorted: Float64Array, hash: number, rows: Set<number>): void {
  const least = hash * rowLimit;
  let low = 0;
  for (let high = sorted.length; low < high;) {
    const middle = (low + high) >>> 1;
    if (sorted[middle]! < least) low = middle + 1;
    else high = middle;
  }
  for (; low < sorted.length && sorted[low]! < least + rowLimit; low += 1) rows.add(sorted[low]! - least);
}
