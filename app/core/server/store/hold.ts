import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';

/** An earlier server that is ending closes its book within this time. */
const patienceMs = 5000;

/**
 * Keeps a data folder to one server, also where two listen on ports of their own: both would send what is due. The lock is the
 * system's, which lets go of it however the process ends. Gives what lets go of it.
 */
export function holdBook(dataDir: string): () => void {
  const folder = join(dataDir, 'out', 'storage');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const lock = new Database(join(folder, 'zovira.db-lock'), { timeout: patienceMs });
  try {
    // Nothing is ever written, so no journal need lie beside it.
    lock.pragma('journal_mode = MEMORY');
    lock.exec('BEGIN EXCLUSIVE');
  } catch (error) {
    lock.close();
    throw error;
  }
  return () => lock.close();
}
