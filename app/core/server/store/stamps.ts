import { randomUUID } from 'node:crypto';
import type { Database } from './database.ts';

/** A table's version outlives no restart; its stamp does. */
export interface Stamps {
  /** The stamps of some tables, as one text. */
  of(types: readonly string[]): string;
  /** To be called for each write, before it or in its transaction. Only the first one after somebody looked costs anything. */
  move(type: string): void;
  /** The tables that have a stamp. */
  types(): Iterable<string>;
}

export function makeStamps(db: Database): Stamps {
  db.exec('CREATE TABLE IF NOT EXISTS _stamps (type TEXT PRIMARY KEY, stamp TEXT) WITHOUT ROWID');
  const stored = new Map(db.prepare<[], [string, string]>('SELECT type, stamp FROM _stamps').raw().all());
  const write = db.prepare('INSERT OR REPLACE INTO _stamps VALUES (?, ?)');
  /** Those that have moved since somebody looked. */
  const moved = new Set<string>();

  function move(type: string): void {
    if (moved.has(type)) return;
    const stamp = randomUUID();
    write.run(type, stamp);
    stored.set(type, stamp);
    // A transaction may yet be taken back, and the stamp with it.
    if (!db.inTransaction) moved.add(type);
  }
  return {
    of(types) {
      return types
        .map((type) => {
          if (!stored.has(type)) move(type);
          moved.delete(type);
          return stored.get(type);
        })
        .join(' ');
    },
    move,
    types: () => stored.keys(),
  };
}
