import { opendir, rmdir, stat } from 'node:fs/promises';
import { basename, dirname, extname, join, relative, sep } from 'node:path';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { insideFolder, liesIn } from '#core/server/inside-folder.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { nameOf, type Document } from '../../shared/document.ts';
import { _vaultRoot } from '../vault/tree.ts';

/** The folder of this install's files. */
export const filesFolder = ({ loadConfig, dataDir }: App): string => loadConfig().scriptDir || dataDir;

/** Where documents may lie: records also come from colleagues, and must not name any other file of this computer. */
export function documentFolders(app: App): string[] {
  return [_vaultRoot(app), ...(app.loadConfig().vaultFormerRoots ?? []), join(filesFolder(app), 'documents')];
}

export function pathFields(app: App, path: string): Pick<Document, 'relPath' | 'absPath' | 'vaultPath'> {
  return { relPath: relative(filesFolder(app), path).replaceAll(sep, '/'), absPath: path, vaultPath: path };
}

/** `Deck.pdf` as `Deck-4d5e6f.pdf`. */
export function withSuffix(path: string, suffix: string): string {
  const extension = extname(path);
  return `${path.slice(0, path.length - extension.length)}-${suffix}${extension}`;
}

async function pathOf(app: App, document: Document): Promise<string | null> {
  const path = await lookFor(app, document);
  const now = app.store.get('document', document.id);
  // It may have been on its way to another folder, as when its account is renamed.
  return path ?? (now && now.absPath !== document.absPath ? lookFor(app, now) : null);
}

async function lookFor(app: App, document: Document): Promise<string | null> {
  const { absPath, vaultPath, relPath } = document;
  const named = new Set([absPath, vaultPath, relPath && join(filesFolder(app), relPath)].flatMap((path) => path || []));
  const folders = documentFolders(app);
  for (const folder of folders) {
    for (const path of named) if (liesIn(folder, path) && (await insideFolder(folder, path))) return path;
  }
  const moved = absPath ? await movedAlong(app, folders, absPath) : null;
  return moved ?? (named.size ? movedByHand(app, document, [...named][0] ?? '') : null);
}

/** A file whose whole folder was moved by hand, to where the settings have it now; none that is another document's. */
async function movedAlong({ store }: App, [root = '', ...former]: string[], absPath: string): Promise<string | null> {
  const home = former.find((folder) => liesIn(folder, absPath));
  const path = home && join(root, relative(home, absPath));
  if (!path || !(await insideFolder(root, path))) return null;
  return (await store.find('document', { absPath: path })).length ? null : path;
}

interface FileOnDisk {
  path: string;
  name: string;
  size: number;
  mtimeMs: number;
}
export const filesOnDisk: Service<() => Promise<readonly FileOnDisk[]>> = service('the files in the Documents folder');

/** A folder that can't be read, as many disks have one, hides no file but its own. */
async function* filesBelow(folder: string): AsyncGenerator<string> {
  for await (const entry of await opendir(folder).catch(() => [])) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) yield* filesBelow(path);
    else if (entry.isFile()) yield path;
  }
}

/** A look at the whole folder serves all who miss a file soon after. */
export function makeFilesOnDisk(app: App): NonNullable<(typeof filesOnDisk)['type']> {
  let last: { until: number; files: Promise<readonly FileOnDisk[]> } | undefined;
  async function look(): Promise<readonly FileOnDisk[]> {
    const [began, files] = [performance.now(), [] as FileOnDisk[]];
    for await (const path of filesBelow(_vaultRoot(app))) {
      const file = await stat(path).catch(() => undefined);
      if (file) files.push({ path, name: basename(path).normalize(), size: file.size, mtimeMs: file.mtimeMs });
    }
    const now = performance.now();
    if (last) last.until = now + 1000 + 20 * (now - began);
    return files;
  }
  return () => {
    if (!last || performance.now() > last.until) last = { until: Infinity, files: look() };
    return last.files;
  };
}

/**
 * A file that was moved or renamed within the Documents folder by hand, or since the day of a restored backup: the only
 * one there that was last written when the document's was, or else bears its name, and is no other document's.
 */
async function movedByHand(app: App, { id, size, textFileAt, syncedFromInstall }: Document, named: string): Promise<string | null> {
  if (syncedFromInstall) return null;
  const files = (await app.use(filesOnDisk)()).filter((file) => file.size === size);
  const name = basename(named).normalize();
  const ofTime = files.filter(({ mtimeMs }) => mtimeMs === textFileAt);
  for (const alike of [ofTime.filter((file) => file.name === name), ofTime, files.filter((file) => file.name === name)]) {
    const free: string[] = [];
    for (const { path } of alike) if (!(await app.store.find('document', { absPath: path })).length) free.push(path);
    const [path, another] = free;
    if (!path || another) continue;
    const found = basename(path).normalize();
    // Where its name was taken, the app itself had put a suffix to it.
    const isRenamed = found !== name && found !== withSuffix(name, id.slice(-6));
    await app.store.patch('document', id, { ...pathFields(app, path), ...(isRenamed && { filename: found }) }, { actor: 'system' });
    return path;
  }
  return null;
}

export interface StoredFile {
  document: Document;
  path: string;
  name: string;
}

/** A document with its file, or the refusal of one that is gone. */
export async function findFile(app: App, id: string): Promise<StoredFile | Reply> {
  const document = app.store.get('document', id);
  if (!document) return refuse(404, 'This document was deleted.');
  const path = await pathOf(app, document);
  // It may have been renamed by hand.
  const now = app.store.get('document', id) ?? document;
  return path ? { document: now, path, name: nameOf(now) } : refuse(404, 'The file of this document is no longer on this computer.');
}

/** Whether another document names the same file, which then must stay as it is. */
export async function hasTwin({ store }: App, { document, path }: StoredFile): Promise<boolean> {
  return (await store.find('document', { absPath: path })).some(({ id }) => id !== document.id);
}

/** Removes the folders that a file has left empty, up to the one that holds all documents. */
export async function pruneAbove(app: App, path: string): Promise<void> {
  const root = documentFolders(app).find((folder) => liesIn(folder, path));
  try {
    for (let folder = dirname(path); root && liesIn(root, folder); folder = dirname(folder)) await rmdir(folder);
  } catch {
    // It holds other files.
  }
}
