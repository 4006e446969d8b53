import { realpath } from 'node:fs/promises';
import { isAbsolute, relative, resolve, sep } from 'node:path';

/** The file that something from outside names within a folder; null when it leads out of it, also by a link, or to nothing. */
export async function insideFolder(folder: string, given: string): Promise<string | null> {
  try {
    const [root, path] = await Promise.all([realpath(folder), realpath(resolve(folder, given))]);
    const way = relative(root, path);
    return way && way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way) ? path : null;
  } catch {
    return null;
  }
}
