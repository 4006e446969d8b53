import { existsSync, readdirSync } from 'node:fs';

/** What an install keeps its records in when its configuration doesn't say: an old one goes on with its JSON files. */
export function _freshInstallStorageType(storagePath: string): 'sqlite' | 'json' {
  if (!existsSync(storagePath)) return 'sqlite';
  try {
    const records = readdirSync(storagePath).filter((name) => /\.json$/i.test(name) && name !== 'config.json');
    return records.length ? 'json' : 'sqlite';
  } catch {
    return 'json';
  }
}
