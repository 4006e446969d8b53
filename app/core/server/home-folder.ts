import { existsSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import type { App } from './app.ts';
import { liesIn } from './inside-folder.ts';

/** Within the data folder: an invented book has one, and every install in the temporary folder. */
export const ownHome = (dataDir: string): string => join(dataDir, 'home');

/** Whether an install is a test's or a trial's, which leaves nothing in the user's own folders. */
export function isTemporary(dataDir: string): boolean {
  return liesIn(tmpdir(), dataDir) || existsSync(ownHome(dataDir));
}

/** What `~` stands for. */
export function homeFolder({ dataDir }: Pick<App, 'dataDir'>): string {
  return isTemporary(dataDir) ? ownHome(dataDir) : homedir();
}

/** A path as people type it, with a leading `~` written out. */
export function fromHome(app: Pick<App, 'dataDir'>, typed: string): string {
  const path = typed.trim();
  return path.startsWith('~') ? join(homeFolder(app), path.slice(1)) : path;
}
