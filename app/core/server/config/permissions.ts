import { chmodSync, readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { backupPath, datedFolder } from './file.ts';

/** Keeps the configuration and the records from every other account of this computer; what can't be changed is passed over. */
export function _hardenStoragePerms(configPath: string, databaseFolder: string = join(dirname(configPath), 'out', 'storage')): void {
  if (process.platform === 'win32' || !configPath) return;
  const copies = datedFolder(configPath);
  for (const folder of [dirname(configPath), copies, databaseFolder]) setMode(folder, 0o700);
  const database = ['zovira.db', 'zovira.db-wal', 'zovira.db-shm'].map((name) => join(databaseFolder, name));
  for (const file of [configPath, backupPath(configPath), ...entriesOf(copies), ...database]) setMode(file, 0o600);
}

function entriesOf(folder: string): string[] {
  try {
    return readdirSync(folder).map((name) => join(folder, name));
  } catch {
    return [];
  }
}

function setMode(path: string, mode: number): void {
  try {
    chmodSync(path, mode);
  } catch {
    // a hardening, never a reason for a save to fail
  }
}
