// What the user wrote beside the database, such as templates of mails: a snapshot takes these files along.
import { existsSync } from 'node:fs';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import type { App } from '#core/server/app.ts';
import { liesIn } from '#core/server/inside-folder.ts';
import type { ZipReader } from '#core/server/zip-reader.ts';
import type { RecordFile } from './door.ts';

const foldersOf = ({ dataDir, gather }: App): string[] =>
  gather('writtenIn')
    .flat()
    .map((folder) => join(dataDir, folder));

export async function writtenFiles(app: App): Promise<RecordFile[]> {
  const listed = foldersOf(app).map((folder) => readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []));
  const files = (await Promise.all(listed)).flat().filter((entry) => entry.isFile());
  return files.map(({ parentPath, name }) => {
    const path = join(parentPath, name);
    return { name: relative(app.dataDir, path).split(sep).join('/'), path };
  });
}

/** Puts those of a snapshot back; one that is here stays as it is. */
export async function putBackWritten(app: App, zip: ZipReader): Promise<void> {
  const folders = foldersOf(app);
  for (const entry of zip.entries) {
    // Whoever packed the snapshot again has its files in a folder.
    const names = [entry.name, entry.name.slice(entry.name.indexOf('/') + 1)];
    const path = names.map((name) => join(app.dataDir, name)).find((one) => folders.some((folder) => liesIn(folder, one)));
    if (!path || entry.name.endsWith('/') || entry.name.startsWith('__MACOSX/') || existsSync(path)) continue;
    await mkdir(dirname(path), { recursive: true });
    const partial = `${path}.partial`;
    if (await zip.extract(entry, partial)) await rename(partial, path);
    else await rm(partial, { force: true });
  }
}
