import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';

/** The folder of this user's own book, made when there is none. The environment may name another. */
export function dataFolder({ ZOVIRA_DATA_DIR: named, APPDATA: roaming, XDG_CONFIG_HOME: config }: NodeJS.ProcessEnv = process.env): string {
  const home = homedir();
  const shared =
    {
      darwin: join(home, 'Library', 'Application Support'),
      win32: roaming ?? join(home, 'AppData', 'Roaming'),
    }[process.platform as string] ??
    (config || join(home, '.config'));
  const folder = named ? resolve(named) : join(shared, 'zovira');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return folder;
}
