import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFile } from '../files.ts';
import type { Fields } from './places.ts';

const keptCopies = 30;

export const backupPath = (path: string): string => path.replace(/\.json$/, '.backup.json');
export const datedFolder = (path: string): string => join(dirname(path), '.config-backups');

/** Tells one state of the file from the next without reading it. */
export function stampOf(path: string): string {
  const found = statSync(path, { throwIfNoEntry: false });
  return found ? `${found.ino}:${found.mtimeMs}:${found.size}` : 'none';
}

/** Nothing for a file that is missing or damaged. One that can't be read now must not pass for either: the next save would replace it. */
export function parseObject(path: string): Fields | undefined {
  if (!existsSync(path)) return undefined;
  const text = readFileSync(path, 'utf8');
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? (value as Fields) : undefined;
  } catch {
    return undefined;
  }
}

/** The configuration as it is stored; its backup, which then restores it; or an empty one. */
export function readStored(path: string, log: (line: string) => void): Fields {
  const found = parseObject(path);
  if (found) return found;
  if (!existsSync(path) && !existsSync(backupPath(path))) return {};
  log('[config] primary config parse failed, loading from backup');
  const backup = parseObject(backupPath(path));
  if (backup) putBack(path);
  return backup ?? {};
}

export function writeStored(path: string, config: Fields): void {
  replaceFile(path, JSON.stringify(config, null, 2));
}

export const refreshBackup = (path: string): void => copyQuietly(path, backupPath(path));
const putBack = (path: string): void => copyQuietly(backupPath(path), path);

/** A failure costs nothing: the next read tries again, and a copy that found no room takes no earlier one's place. */
function copyQuietly(from: string, to: string): void {
  try {
    copyFileSync(from, `${to}.new`);
    renameSync(`${to}.new`, to);
  } catch {
    rmSync(`${to}.new`, { force: true });
  }
}

/** Keeps the configuration as it was before the first save of each day. */
export function keepDatedCopy(path: string, now: Date): void {
  const folder = datedFolder(path);
  const copy = join(folder, `zovira.config.${now.toISOString().slice(0, 10)}.json`);
  if (existsSync(copy) || !parseObject(path)) return;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  copyQuietly(path, copy);
  for (const old of readdirSync(folder).sort().slice(0, -keptCopies)) rmSync(join(folder, old));
}
