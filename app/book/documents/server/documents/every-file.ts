// The files of all documents at once: for the last backup of a computer, and for its erase.
import { rm } from 'node:fs/promises';
import { relative, sep } from 'node:path';
import type { App } from '#core/server/app.ts';
import { liesIn } from '#core/server/inside-folder.ts';
import { pause } from '#core/server/pause.ts';
import { Reply } from '#core/server/reply.ts';
import type { RecordFile } from '#book/backup/server/door.ts';
import { documentFolders, findFile, pruneAbove, type StoredFile } from './stored-file.ts';

async function* everyFile(app: App): AsyncGenerator<StoredFile> {
  const seen = new Set<string>();
  for (const { id } of app.store.findLite('document', [])) {
    await pause();
    const found = await findFile(app, id);
    if (found instanceof Reply || seen.has(found.path)) continue;
    seen.add(found.path);
    yield found;
  }
}

/** What a colleague shared is theirs to back up. */
export async function filesOfRecords(app: App): Promise<RecordFile[]> {
  const files = new Map<string, string>();
  for await (const { document, path } of everyFile(app)) {
    if (document.syncedFromInstall) continue;
    const folder = documentFolders(app).find((one) => liesIn(one, path)) ?? '';
    const name = relative(folder, path).split(sep).join('/');
    files.set(files.has(name) ? `${document.id}/${name}` : name, path);
  }
  return [...files].map(([name, path]) => ({ name, path }));
}

/** Removes them with the folders that they leave empty. What somebody else put there stays. */
export async function eraseFiles(app: App): Promise<number> {
  let removed = 0;
  for await (const { path } of everyFile(app)) {
    await rm(path, { force: true });
    await pruneAbove(app, path);
    removed += 1;
  }
  return removed;
}
