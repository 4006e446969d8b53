import { chmodSync, existsSync, mkdirSync, renameSync, rmSync, statfsSync } from 'node:fs';
import { dirname } from 'node:path';
import Database from 'better-sqlite3';
import { keepEarlierCopy } from '../files.ts';
import { foreignCode } from '../trouble.ts';
import { mostKept, mostPages } from './checkpoint.ts';
import { recordTablesSql } from './record-tables.ts';

export type { Database } from 'better-sqlite3';

/**
 * Opens the one connection. With `synchronous = NORMAL` a write is in the file once its call returns, so it outlives the
 * process however that ends; a power cut can take back the last moments, never damage what stands.
 */
export function openDatabase(path: string): Database.Database {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const isRestored = takeRestored(path);
  checkRoom(dirname(path));
  const db = new Database(path);
  refuseForeign(db);
  chmodSync(path, 0o600);
  db.pragma('journal_mode = WAL');
  db.pragma('synchronous = NORMAL');
  // What is removed from a page is overwritten in it, at no further write: an erased person must not be left between the rows.
  db.pragma('secure_delete = FAST');
  db.pragma(`wal_autocheckpoint = ${mostPages}`);
  db.pragma(`journal_size_limit = ${mostKept}`);
  db.exec('CREATE TABLE IF NOT EXISTS _restored (at INTEGER)');
  if (isRestored) db.prepare('INSERT INTO _restored VALUES (?)').run(Date.now());
  db.exec('CREATE TABLE IF NOT EXISTS _links (from_id TEXT, to_id TEXT, PRIMARY KEY (from_id, to_id)) WITHOUT ROWID');
  return db;
}

/** Another program's database is left as it is. */
function refuseForeign(db: Database.Database): void {
  const isForeign = db.prepare(
    `SELECT 1 WHERE EXISTS (SELECT 1 FROM sqlite_schema) AND NOT EXISTS (SELECT 1 FROM sqlite_schema WHERE name IN ('_restored', '_links'))
      AND NOT EXISTS (${recordTablesSql})`,
  );
  if (!isForeign.get()) return;
  db.close();
  throw Object.assign(new Error('the database is another program’s'), { code: foreignCode });
}

/** What SQLite keeps in memory of its log needs this much on the disk. */
const leastRoom = 256 * 1024;

/** Without that room the system ends the process in the middle of a read or write, and nobody learns why. */
function checkRoom(folder: string): void {
  const { blocks, bavail, bsize } = statfsSync(folder);
  // Some network disks don't tell their size.
  if (blocks && bavail * bsize < leastRoom)
    throw Object.assign(new Error('no room for the log of the database'), { code: 'ENOSPC', syscall: 'write' });
}

/** When a backup last took this database's place; 0 where none did. */
export function restoredAt(db: Database.Database): number {
  return db.prepare<[], number | null>('SELECT max(at) FROM _restored').pluck().get() ?? 0;
}

/** Whether a database stands at a path, or one that is about to take its place. */
export const isThere = (path: string): boolean => existsSync(path) || existsSync(`${path}.restore`);

/** Sets the database aside, its last writes with it, and puts a restored one in its place; false where there is none. */
function takeRestored(path: string): boolean {
  const staged = `${path}.restore`;
  const aside = `${path}.pre-restore`;
  if (!existsSync(staged)) return false;
  // Without a database the swap was cut short after its first step, and what stands aside is its own.
  if (existsSync(path)) keepEarlierCopy(aside, ['-wal', '-shm']);
  for (const part of ['', '-wal']) if (existsSync(path + part)) renameSync(path + part, aside + part);
  rmSync(`${path}-shm`, { force: true });
  renameSync(staged, path);
  return true;
}
