import { dirname, join } from 'node:path';
import type { Store } from '../store.ts';
import { isThere, openDatabase, restoredAt } from './database.ts';
import { makeKeptReads } from './kept.ts';
import { isOfLog, makeLogReader, unlogged } from './log-reader.ts';
import { makeLinks, type LinkSettings } from './links.ts';
import { makeReader, type ReadSettings } from './read.ts';
import { makeSideDoors } from './side-doors.ts';
import { makeStamps } from './stamps.ts';
import { makeTables } from './tables.ts';
import { makeWriter, type WriteSettings } from './write.ts';

export interface StoreSettings extends WriteSettings, ReadSettings, LinkSettings {}

export function openStore(dataDir: string, settings: StoreSettings = {}): Store {
  const path = join(dataDir, 'out', 'storage', 'zovira.db');
  const isNew = !isThere(path);
  const db = openDatabase(path);
  const tables = makeTables(db, settings.indexed);
  const kept = makeKeptReads(db);
  const stamps = makeStamps(db);
  const { stop, wrote, ...writer } = makeWriter(db, tables, kept, stamps, settings);

  function changedBehindUs(type: string): void {
    if (isOfLog(type)) return;
    stamps.move(type);
    stamps.move(unlogged(type));
    tables.bump(type);
    tables.forget(type);
    kept.forget(type);
  }
  const store = {
    ...makeReader(db, tables, kept, settings),
    ...writer,
    ...makeLinks(db, settings),
    ...makeSideDoors(db, () => new Set([...tables.inUse(), ...stamps.types()]), changedBehindUs, wrote),
    ensureTable: (type: string) => void tables.ensure(type),
    tableVersion: tables.version,
    version: tables.writes,
    stampOf: stamps.of,
    ...makeLogReader(db, stamps),
    dropKept: kept.drop,
    backupTo: async (to: string) => void (await db.backup(to)),
    restoredAt: restoredAt(db),
    isNew,
    folder: dirname(path),
    path,
    close() {
      stop();
      db.close();
    },
  };
  return store as Store;
}
