import { closeSync, existsSync, fsyncSync, openSync, renameSync, writeFileSync } from 'node:fs';

/** A file that can't be made for want of its folder fails as a write does: that was moved, or went with its disk. */
function openToWrite(path: string): number {
  try {
    return openSync(path, 'w', 0o600);
  } catch (error) {
    throw Object.assign(error as Error, { syscall: 'write' });
  }
}

/** Replaces a file so that a crash at any moment leaves the old text or the new one, readable by its owner alone. */
export function replaceFile(path: string, text: string): void {
  const file = openToWrite(`${path}.new`);
  try {
    // Writes on where `writeSync` gives up: a disk that gets full takes a part of the text first.
    writeFileSync(file, text);
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
  renameSync(`${path}.new`, path);
}

/**
 * Makes room for a new copy at a path: the one that stands there gets the first free number behind its name, and so do
 * the files that belong to it by these endings.
 */
export function keepEarlierCopy(path: string, endings: readonly string[] = []): void {
  if (!existsSync(path)) return;
  let number = 1;
  while (existsSync(`${path}-${number}`)) number += 1;
  for (const ending of [...endings, '']) if (existsSync(path + ending)) renameSync(path + ending, `${path}-${number}${ending}`);
}
