import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { join } from 'node:path';

const mostBytes = 120 * 1024;

/** The last lines of the app's log, for a support report; empty when it can't be read. */
export function _supportLogTail(dataDir: string, lines = 200): string {
  try {
    const file = openSync(join(dataDir, 'out', 'logs', 'zovira.log'), 'r');
    try {
      const { size } = fstatSync(file);
      const tail = Buffer.alloc(Math.min(size, mostBytes));
      readSync(file, tail, 0, tail.length, size - tail.length);
      const all = tail.toString('utf8').replace(/\n$/, '').split('\n');
      if (size > tail.length) all.shift();
      return all.slice(-Math.max(1, lines || 200)).join('\n');
    } finally {
      closeSync(file);
    }
  } catch {
    return '';
  }
}
