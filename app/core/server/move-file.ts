import { randomBytes } from 'node:crypto';
import { constants, existsSync, renameSync } from 'node:fs';
import { copyFile, link, mkdir, open, readdir, rm, stat, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';

export const isTaken = (error: unknown): boolean => (error as NodeJS.ErrnoException).code === 'EEXIST';

function refuseTaken(path: string): void {
  if (existsSync(path)) throw Object.assign(new Error(`a file stands at ${path} already`), { code: 'EEXIST', syscall: 'copyfile' });
}

const dayMs = 24 * 60 * 60_000;

/** What was not written on for a day was cut short: each takes a whole file's room. */
async function clearCutOff(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (!/^zovira-[0-9a-f]{8}\.partial$/.test(name)) continue;
    const path = join(folder, name);
    if (Date.now() - (await stat(path)).mtimeMs > dayMs) await rm(path);
  }
}

/**
 * Copies a file to a path where none stands yet; fails with `EEXIST` where one does. It grows under another name, so that a copy
 * that the end of the app cuts short is never taken for the whole file.
 */
export async function copyAnew(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true });
  refuseTaken(to);
  await clearCutOff(dirname(to)).catch(() => {});
  const growing = join(dirname(to), `zovira-${randomBytes(4).toString('hex')}.partial`);
  try {
    await copyFile(from, growing, constants.COPYFILE_FICLONE);
    refuseTaken(to);
    renameSync(growing, to);
  } catch (error) {
    await rm(growing, { force: true }).catch(() => {});
    throw error;
  }
}

/** Has a file stand at a second path under the same rule, also on another volume. */
export async function linkAnew(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true });
  await link(from, to).catch((error: unknown) => (isTaken(error) ? Promise.reject(error) : copyAnew(from, to)));
}

/** Moves a file under the same rule. `rename` would replace what stands there. */
export async function moveAnew(from: string, to: string): Promise<void> {
  await linkAnew(from, to);
  await unlink(from).catch(async (error: unknown) => {
    // A file that stays where it was has not moved.
    await rm(to, { force: true });
    throw error;
  });
}

const pieceBytes = 1024 ** 2;

/** Whether two paths hold the same bytes; false when one can't be read. */
export async function sameBytes(one: string, other: string): Promise<boolean> {
  try {
    const [a, b] = await Promise.all([stat(one), stat(other)]);
    if (a.size !== b.size) return false;
    if (a.dev === b.dev && a.ino === b.ino) return true;
    await using first = await open(one);
    await using second = await open(other);
    const pieces = [Buffer.alloc(pieceBytes), Buffer.alloc(pieceBytes)] as const;
    for (let at = 0; at < a.size; at += pieceBytes) {
      await Promise.all([first.read(pieces[0], 0, pieceBytes, at), second.read(pieces[1], 0, pieceBytes, at)]);
      if (!pieces[0].equals(pieces[1])) return false;
    }
    return true;
  } catch {
    return false;
  }
}
