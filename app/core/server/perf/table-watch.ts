import type { RecordType, Table } from '#core/shared/records.ts';
import type { Store, Write } from '../store.ts';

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
