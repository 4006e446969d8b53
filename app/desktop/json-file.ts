import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Config } from '#core/shared/config.ts';

/** Fails when the file is missing or no JSON. */
export function readJson(path: string): unknown {
  return JSON.parse(readFileSync(path, 'utf8'));
}

/** Replaces the file in one step, so that a crash leaves the old one or the new one. */
export function writeJson(path: string, value: unknown): void {
  writeFileSync(`${path}.new`, `${JSON.stringify(value)}\n`, { mode: 0o600 });
  renameSync(`${path}.new`, path);
}

/** The user's settings, read from the file itself: the server may be busy, locked or gone. None where it can't be read. */
export function settingsIn(dataDir: string): Config {
  try {
    return Object(readJson(join(dataDir, 'zovira.config.json'))) as Config;
  } catch {
    return {};
  }
}
