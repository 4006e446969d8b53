import { rename, rm, stat, unlink } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { copyAnew, isTaken, linkAnew, moveAnew } from '#core/server/move-file.ts';
import { Refusal, Reply } from '#core/server/reply.ts';
import { _docCategoryOf } from '../../shared/document-category.ts';
import { ownerOf, type Document, type Owner } from '../../shared/document.ts';
import { extensionOf, hasEnding } from '../../shared/file-kind.ts';
import { followDocument, forgetReceipt } from '../files/expenses.ts';
import { _vaultSafe } from '../vault/tree.ts';
import { _docPlace, putAt } from './filing.ts';
import { findFile, hasTwin, pathFields, pruneAbove, withSuffix, type StoredFile } from './stored-file.ts';

/** Files move one after another: of two that move the same one, the second would miss it. Look for the file within the work. */
export const fileMoves: Service<<Done>(work: () => Promise<Done>) => Promise<Done>> = service('moves of files');

export function makeFileMoves(): NonNullable<(typeof fileMoves)['type']> {
  let last: Promise<unknown> = Promise.resolve();
  return (work) => {
    const own = last.then(work);
    last = own.catch(() => {});
    return own;
  };
}

/**
 * Takes a document's file to a free path, and the record with it. Until the record names the new path the file stands at
 * both, so that nobody misses it, not even after a crash. A file that a twin names is copied.
 */
async function bring(app: App, file: StoredFile, to: string, fields: object = {}): Promise<void> {
  const { document, path } = file;
  const isShared = await hasTwin(app, file);
  const write = (changes: object): Promise<unknown> => app.store.patch('document', document.id, changes);
  const giveUp = async (error: unknown): Promise<never> => {
    await rm(to);
    throw error;
  };
  await (isShared ? copyAnew : linkAnew)(path, to);
  const changes = { ...pathFields(app, to), ...fields };
  await write(changes).catch(giveUp);
  if (!isShared)
    await unlink(path).catch(async (error: unknown) => {
      // Another program holds the file, which stays where it was.
      await write(Object.fromEntries(Object.keys(changes).map((key) => [key, document[key as keyof Document]])));
      return giveUp(error);
    });
  await pruneAbove(app, path);
}

/** On a disk that ignores case, a name that differs only in it is the file's own. */
async function isSameFile(one: string, other: string): Promise<boolean> {
  const [a, b] = await Promise.all([stat(one), stat(other).catch(() => undefined)]);
  return a.dev === b?.dev && a.ino === b.ino;
}

/** Takes a file to where the documents of `owner` live now, and writes `fields` on its document. */
export async function relocate(app: App, file: StoredFile, owner: Owner, fields: object = owner): Promise<void> {
  const { id, mimeType = '' } = file.document;
  const place = await _docPlace(app, { ...owner, filename: file.name, mimeType }, id);
  const [former, now] = [dirname(file.path), join(place.docDir, basename(file.path))];
  if (former === place.docDir) await app.store.patch('document', id, fields, { onlyChanges: true });
  else if (await isSameFile(file.path, now)) {
    // "marsvik" became "Marsvik", on a disk that ignores case: the folder gets the new name, and the file stays in it.
    await rename(dirname(former), dirname(place.docDir)).catch(() => {});
    await app.store.patch('document', id, { ...pathFields(app, now), ...fields });
  } else await putAt(place, (free) => bring(app, file, free, fields));
}

/** False when it was there already. */
export async function refile(app: App, file: StoredFile, owner: Owner): Promise<boolean> {
  const { id } = file.document;
  const former = ownerOf(file.document);
  if (former.entityType === owner.entityType && former.entityId === owner.entityId) return false;
  await relocate(app, file, owner);
  await app.store.unlink(id, former.entityId);
  await app.store.link(id, owner.entityId);
  await followDocument(app, id);
  return true;
}

/** A name that was typed without an ending keeps the file's. */
function nameFor(file: StoredFile, typed: string): string {
  const [name, ending] = [_vaultSafe(typed), extensionOf(file.name)];
  const isWhole = !ending || extensionOf(name) === ending || hasEnding(name);
  return name && !isWhole ? _vaultSafe(name + extname(file.name)) : name;
}

export async function renameFile(app: App, file: StoredFile, typed: string): Promise<{ filename: string; warnings: string[] }> {
  const filename = nameFor(file, typed);
  if (!filename) throw new Refusal('Nothing of that name can stand in a file’s name.');
  const to = join(dirname(file.path), filename);
  const { id, docCategory, docCategorySetBy } = file.document;
  // A category that only the old name told goes by the new one.
  const told = docCategorySetBy !== 'user' && docCategory === _docCategoryOf(file.name) && _docCategoryOf(filename);
  const fields = { filename, ...(told && { docCategory: told }) };
  if (await isSameFile(file.path, to)) {
    await rename(file.path, to);
    await app.store.patch('document', id, { ...pathFields(app, to), ...fields });
  } else {
    await bring(app, file, to, fields).catch((error: unknown) => {
      throw isTaken(error) ? new Refusal(`There is a file called “${filename}” in that folder already.`) : error;
    });
  }
  const [was, now] = [extensionOf(file.name), extensionOf(filename)];
  const warnings =
    was === now ? [] : [`The extension changed from ${was ? `.${was}` : 'none'} to .${now}, so the file may open in another program.`];
  return { filename, warnings };
}

/** A document with a file that it may write on: one that it shares with a twin is copied first. */
export async function ownFile(app: App, id: string): Promise<StoredFile | Reply> {
  const file = await findFile(app, id);
  if (file instanceof Reply || !(await hasTwin(app, file))) return file;
  const path = withSuffix(join(dirname(file.path), basename(file.name)), id.slice(-6));
  await bring(app, file, path);
  return { ...file, path };
}

async function forget(app: App, id: string): Promise<void> {
  for (const other of app.store.getLinked(id)) await app.store.unlink(id, other);
  await app.store.remove('document', id);
  await forgetReceipt(app, id);
}

export function remove(app: App, id: string): Promise<void> {
  return app.use(fileMoves)(async () => {
    const file = await findFile(app, id);
    await forget(app, id);
    if (file instanceof Reply || (await hasTwin(app, file))) return;
    await rm(file.path, { force: true });
    await pruneAbove(app, file.path);
  });
}

export async function giveBack(app: App, id: string, path: string): Promise<void> {
  const file = await findFile(app, id);
  if (file instanceof Reply) throw new Refusal('no longer there');
  await ((await hasTwin(app, file)) ? copyAnew : moveAnew)(file.path, path);
  await forget(app, id);
  await pruneAbove(app, file.path);
}
