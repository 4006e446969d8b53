import { chmodSync, readdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { backupPath, datedFolder, parseObject, writeStored } from './file.ts';
import type { Sealing } from './sealing.ts';

/** Seals the credentials that copies from earlier days hold in the clear; gives the number of files rewritten. */
export function sealBackups(path: string, sealing: Sealing): number {
  return olderCopies(path).filter((copy) => {
    try {
      const found = parseObject(copy);
      if (!found) return false;
      const sealed = sealing.seal(found);
      const clear = !isDeepStrictEqual(sealed, found);
      if (clear) writeStored(copy, sealed);
      else chmodSync(copy, 0o600);
      return clear;
    } catch {
      return false;
    }
  }).length;
}

function olderCopies(path: string): string[] {
  const own = [path, backupPath(path)].map((file) => basename(file));
  const beside = namesIn(dirname(path)).filter((name) => /^zovira\.config.*\.json(\.[^.]+)?$/i.test(name) && !own.includes(name));
  const dated = namesIn(datedFolder(path)).filter((name) => /\.json$/i.test(name));
  return [...beside.map((name) => join(dirname(path), name)), ...dated.map((name) => join(datedFolder(path), name))];
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
