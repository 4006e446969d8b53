import { isDeepStrictEqual } from 'node:util';
import type { RecordType, Table } from '#core/shared/records.ts';
import type { App } from '../app.ts';
import type { Store, Write } from '../store.ts';
import { memGuard } from './mem-guard.ts';

/** A version of some tables that stands still through writes that don't matter: the key of what is dear to derive from them. */
export interface TableWatch {
  version(): number;
  /** To be called from the feature's write hook. A write that the hook never heard of always matters. */
  noteWrite(write: Write): void;
}

export function watchTables(store: Store, tables: readonly Table[], matters: (write: Write) => boolean): TableWatch {
  /** The versions that are accounted for. A write that another one sets off is heard of before that one, so they are counted. */
  const heard = new Map<string, number>(tables.map((table) => [table, store.tableVersion(table)]));
  let version = 0;
  return {
    version() {
      for (const table of tables) {
        if (heard.get(table) !== store.tableVersion(table)) version += 1;
        heard.set(table, store.tableVersion(table));
      }
      return version;
    },
    noteWrite(write) {
      const before = heard.get(write.table);
      if (before === undefined) return;
      heard.set(write.table, Math.min(before + 1, store.tableVersion(write.table as Table)));
      if (matters(write)) version += 1;
    },
  };
}

/** Whether a write made a record, took it away, or changed one of these fields. */
export function isTouched({ action, record, previous }: Write, fields: readonly string[]): boolean {
  return action !== 'update' || fields.some((field) => !isDeepStrictEqual(record[field], previous?.[field]));
}

/** Moves when a record of these tables comes or goes, or one of the named fields changes. */
export function watchFields(store: Store, fields: { readonly [Type in RecordType]?: readonly string[] }): TableWatch {
  return watchTables(store, Object.keys(fields) as RecordType[], (write) => isTouched(write, fields[write.table as RecordType]!));
}

/** What `make` gives, made again when `version` has moved, after a failure, or once nobody has asked for `idleMs`. */
export function keptBy<Value>(
  app: Pick<App, 'use' | 'now'>,
  name: string,
  version: () => string | number,
  make: () => Promise<Value>,
  idleMs: number = 10 * 60_000,
): () => Promise<Value> {
  let kept: { version: string | number; value: Promise<Value> } | undefined;
  let usedAt = 0;
  app.use(memGuard).register(name, idleMs, (maxAgeMs) => {
    if (app.now() - usedAt >= maxAgeMs) kept = undefined;
  });
  return () => {
    const now = version();
    usedAt = app.now();
    if (kept?.version !== now) {
      kept = { version: now, value: make() };
      kept.value.catch(() => (kept = undefined));
    }
    return kept.value;
  };
}

/** `keptBy` for each of a few keys, such as the days that a figure looks back. */
export function keptByKey<Value>(
  app: Pick<App, 'use' | 'now'>,
  name: string,
  version: () => string | number,
  make: (key: string) => Promise<Value>,
): (key: string) => Promise<Value> {
  const kept = new Map<string, () => Promise<Value>>();
  return (key) => {
    const known = kept.get(key) ?? keptBy(app, `${name} ${key}`, version, () => make(key));
    kept.set(key, known);
    return known();
  };
}

/** What is made of whole tables, and changes with each write of theirs from then on. */
export interface Follower<Value> {
  read(): Promise<Value>;
  /** Takes in a write. What it says may have been read already. */
  follow(write: Write): void;
}

/** What a follower gives. It is made anew only after a write that no hook heard of, after a failure, or once nobody has asked for `idleMs`. */
export function keptInStep<Value>(
  app: Pick<App, 'store' | 'use' | 'now'>,
  name: string,
  tables: readonly Table[],
  make: () => Follower<Value>,
  idleMs: number = 10 * 60_000,
): { now(): Promise<Value>; noteWrite(write: Write): void } {
  const unheard = watchTables(app.store, tables, () => false);
  let kept: { version: number; value: Promise<Value>; follow(write: Write): void } | undefined;
  let usedAt = 0;
  app.use(memGuard).register(name, idleMs, (maxAgeMs) => {
    if (app.now() - usedAt >= maxAgeMs) kept = undefined;
  });

  function begin(version: number): NonNullable<typeof kept> {
    const { read, follow } = make();
    /** What is written while the tables are read. */
    let waiting: Write[] | undefined = [];
    const value = read().then((made) => {
      const written = waiting ?? [];
      waiting = undefined;
      written.forEach(follow);
      return made;
    });
    value.catch(() => (kept = undefined));
    return { version, value, follow: (write) => void (waiting ? waiting.push(write) : follow(write)) };
  }
  return {
    now() {
      const version = unheard.version();
      usedAt = app.now();
      if (kept?.version !== version) kept = begin(version);
      return kept.value;
    },
    noteWrite(write) {
      unheard.noteWrite(write);
      if (kept && tables.includes(write.table as Table)) kept.follow(write);
    },
  };
}
