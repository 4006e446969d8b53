import { realpath } from 'node:fs/promises';
import { isAbsolute, relative, resolve, sep } from 'node:path';

/** Whether a path is below a folder, by their names alone. */
export function liesIn(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return Boolean(way) && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** The file that something from outside names within a folder; null when it leads out of it, also by a link, or to nothing. */
export async function insideFolder(folder: string, given: string): Promise<string | null> {
  try {
    const [root, path] = await Promise.all([realpath(folder), realpath(resolve(folder, given))]);
    return liesIn(root, path) ? path : null;
  } catch {
    return null;
  }
}
