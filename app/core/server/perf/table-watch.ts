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
  const seen = new Map<string, number>(tables.map((table) => [table, store.tableVersion(table)]));
  let version = 0;
  return {
    version() {
      for (const table of tables) {
        if (seen.get(table) !== store.tableVersion(table)) version += 1;
        seen.set(table, store.tableVersion(table));
      }
      return version;
    },
    noteWrite(write) {
      const before = seen.get(write.table);
      if (before === undefined) return;
      const now = store.tableVersion(write.table as Table);
      seen.set(write.table, now);
      if (matters(write) || now !== before + 1) version += 1;
    },
  };
}

/** Moves when a record of these tables comes or goes, or one of the named fields changes. */
export function watchFields(store: Store, fields: { readonly [Type in RecordType]?: readonly string[] }): TableWatch {
  return watchTables(store, Object.keys(fields) as RecordType[], ({ action, table, record, previous }) => {
    return action !== 'update' || fields[table as RecordType]!.some((field) => record[field] !== previous?.[field]);
  });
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
