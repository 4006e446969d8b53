import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { EgressEntry } from '#core/shared/outbound.ts';
import type { Ledger } from '../outbound.ts';

/** About four thousand entries; as many stay in the file before it. */
const fileLimit = 1024 * 1024;

/** A full disk or a computer that lost its power leaves half a line, to which the next is joined. */
function entryIn(line: string): EgressEntry | undefined {
  try {
    return JSON.parse(line.slice(line.lastIndexOf('{"at":'))) as EgressEntry;
  } catch {
    return undefined;
  }
}

/** Two files of one JSON line an entry, the full one kept until the next is full. */
export function openLedger(dataDir: string, limit: number = fileLimit): Ledger {
  const folder = join(dataDir, 'out', 'logs');
  const path = join(folder, 'outbound.jsonl');
  const previous = join(folder, 'outbound.1.jsonl');
  let size: number | undefined;
  const lines = async (file: string): Promise<string[]> =>
    (await readFile(file, 'utf8').catch(() => '')).split('\n').filter(Boolean).reverse();
  return {
    _egressNote(entry) {
      const line = `${JSON.stringify(entry)}\n`;
      try {
        mkdirSync(folder, { recursive: true });
        size ??= statSync(path, { throwIfNoEntry: false })?.size ?? 0;
        if (size > limit) {
          renameSync(path, previous);
          size = 0;
        }
        appendFileSync(path, line, { mode: 0o600 });
        size += line.length;
      } catch {
        // A full disk must not fail the call that is noted.
      }
    },
    async newest(count) {
      const found: EgressEntry[] = [];
      for (const file of [path, previous])
        for (const line of await lines(file)) {
          const entry = entryIn(line);
          if (entry && found.push(entry) === count) return found;
        }
      return found;
    },
  };
}
