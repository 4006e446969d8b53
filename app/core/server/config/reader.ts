import { isDeepStrictEqual } from 'node:util';
import type { Config } from '#core/shared/config.ts';
import type { ConfigRules } from '../feature.ts';
import { readStored, refreshBackup, stampOf, writeStored } from './file.ts';
import type { Fields } from './places.ts';
import type { Sealing, Unopened } from './sealing.ts';

export interface Read {
  /** As the file holds it. */
  stored: Fields;
  /** With its credentials opened and its defaults filled in. */
  opened: Fields & Unopened;
  version: number;
}
export interface Reader {
  read(): Read;
  forget(): void;
}

/** Keeps what was read until the file changes or `forget` is called; a read never fails. */
export function makeReader(path: string, dataDir: string, rules: ConfigRules[], sealing: Sealing, log: (line: string) => void): Reader {
  let kept: (Read & { stamp: string }) | undefined;
  let version = 0;

  const sealedOnDisk = (found: Fields): Fields => {
    const sealed = sealing.isOpen() ? sealing.seal(found) : found;
    try {
      if (!isDeepStrictEqual(sealed, found)) writeStored(path, sealed);
      refreshBackup(path);
    } catch (error) {
      log(`[config] could not seal the credentials found in the clear: ${error instanceof Error ? error.message : error}`);
    }
    return sealed;
  };

  return {
    read() {
      if (kept?.stamp === stampOf(path)) return kept;
      const stored = sealedOnDisk(readStored(path, log));
      const opened = sealing.open(stored);
      Object.assign(opened, ...rules.map((rule) => rule.defaults?.(opened as Config, dataDir)));
      version += 1;
      return (kept = { stamp: stampOf(path), stored, opened, version });
    },
    forget: () => void (kept = undefined),
  };
}
