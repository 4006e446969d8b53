import { execFileSync } from 'node:child_process';
import { closeSync, mkdirSync, openSync, rmSync, truncateSync, writeSync } from 'node:fs';
import { join } from 'node:path';

/** A small disk of its own, which can be filled and made read-only. Needs root. */
export interface Disk {
  /** Where it is mounted. */
  path: string;
  fill(): void;
  free(): void;
  /** Files that are open can't be written any more either, as on a disk that failed. */
  freeze(): void;
  thaw(): void;
  remove(): void;
}

const run = (command: string, ...given: string[]): string =>
  execFileSync(command, given, { encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] });

export function makeDisk(folder: string, megabytes: number): Disk {
  const image = join(folder, 'disk.img');
  const path = join(folder, 'disk');
  const ballast = join(path, 'ballast');
  mkdirSync(path, { recursive: true });
  closeSync(openSync(image, 'w'));
  truncateSync(image, megabytes * 1024 ** 2);
  run('mkfs.ext4', '-q', '-m', '0', image);
  run('mount', '-o', 'loop', image, path);
  return {
    path,
    fill() {
      const file = openSync(ballast, 'a');
      for (let size = 1024 ** 2; size >= 1; size = size > 512 ? size / 2 : 0) {
        const block = Buffer.alloc(size, 1);
        try {
          for (;;) writeSync(file, block);
        } catch {}
      }
      closeSync(file);
    },
    free: () => rmSync(ballast, { force: true }),
    freeze: () => void run('chattr', '-R', '+i', join(path, 'book')),
    thaw: () => void run('chattr', '-R', '-i', join(path, 'book')),
    remove() {
      run('umount', path);
      rmSync(folder, { recursive: true });
    },
  };
}
