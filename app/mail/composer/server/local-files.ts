/** The composer's browser of the user's folders. It stays within their home folder, and out of what is hidden there. */
import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import libmime from 'libmime';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { insideFolder } from '#core/server/inside-folder.ts';
import { refuse } from '#core/server/reply.ts';
import { largestFile } from '../shared/compose.ts';
import { type Folder, listFolder, readLocalFile } from '../shared/routes.ts';

const isHidden = (name: string): boolean => name.startsWith('.');

/** The real path of what may be shown; null for anything else, the app's own keys and database among it. */
async function allowed({ dataDir }: App, given: string): Promise<string | null> {
  const home = await realpath(homedir());
  if (resolve(home, given) === home) return home;
  const path = await insideFolder(home, given);
  if (!path || relative(home, path).split(sep).some(isHidden)) return null;
  const isOwnData = path === (await realpath(dataDir)) || (await insideFolder(dataDir, path));
  return isOwnData ? null : path;
}

async function list(path: string): Promise<Folder> {
  const names = (await readdir(path)).filter((name) => !isHidden(name)).toSorted((a, b) => a.localeCompare(b));
  const entries = await Promise.all(names.map(async (name) => ({ name, found: await stat(join(path, name)).catch(() => undefined) })));
  return {
    ok: true,
    path,
    parent: path === (await realpath(homedir())) ? path : dirname(path),
    dirs: entries.flatMap(({ name, found }) => (found?.isDirectory() ? [name] : [])),
    files: entries.flatMap(({ name, found }) => (found?.isFile() ? [{ name, size: found.size }] : [])),
  };
}

export const localFileRoutes: Answered[] = [
  answer(listFolder, { path: z.string().optional() }, async ({ path = '' }, app) => {
    const folder = await allowed(app, path);
    if (!folder) return refuse(404, 'That folder is not among yours. “Choose files…” reaches every folder.');
    return list(folder).catch(() => refuse(403, 'That folder could not be read.'));
  }),
  answer(readLocalFile, { path: z.string() }, async (asked, app) => {
    const path = await allowed(app, asked.path);
    const found = path ? await stat(path) : undefined;
    if (!path || !found?.isFile()) return refuse(404, 'That file is not in your folders.');
    const name = basename(path);
    if (found.size > largestFile) return refuse(413, `${name} is over 5 MB`);
    const bytes = await readFile(path).catch(() => undefined);
    if (!bytes) return refuse(403, `${name} could not be read.`);
    return { ok: true, name, mime: libmime.detectMimeType(name), size: bytes.length, data: bytes.toString('base64') };
  }),
];
