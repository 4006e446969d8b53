import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { createFolder, deleteFolder, listFolders, updateFolder, type Folder, type FolderKind } from '../../shared/folder.ts';
import { fileMoves, relocate } from '../documents/moving.ts';
import { findFile } from '../documents/stored-file.ts';
import { followDocument } from './expenses.ts';

const longestName = 120;

export const foldersOf = ({ store }: App): Folder[] => store.getAll('folder').filter(({ deleted }) => !deleted);
const called = (app: App, name: string): Folder | undefined =>
  foldersOf(app).find((folder) => comparable(folder.name) === comparable(name));

export async function folderNamed(
  app: App,
  given: string,
  source: string,
  kind: FolderKind = 'plain',
): Promise<{ folder: Folder; isNew: boolean }> {
  const name = given.trim().slice(0, longestName) || 'Other';
  const known = called(app, name);
  return { folder: known ?? (await app.store.put('folder', { id: newId('Fld-', 5), name, kind, source })), isNew: !known };
}

/** Takes a folder's files to its new place on disk; gives a sentence for each that stayed behind. */
async function bringAlong(app: App, entityId: string): Promise<string[]> {
  const warnings: string[] = [];
  const owner = { entityType: 'folder', entityId };
  for (const { id, filename } of await app.store.find('document', owner)) {
    const file = await findFile(app, id);
    if (file instanceof Reply) warnings.push(`“${filename}” is not on disk.`);
    else await relocate(app, file, owner).catch((error: unknown) => warnings.push(`“${filename}” stayed where it was: ${reasonOf(error)}`));
    await followDocument(app, id);
  }
  return warnings;
}

const name = z.string().trim().max(longestName);
const kind = z.enum(['plain', 'expense']);
const unnamed = (): Reply => refuse(400, 'A folder needs a name.');
const taken = (folder: Folder): Reply => refuse(409, `There is a folder called “${folder.name}” already.`);
const gone = (): Reply => refuse(404, 'This folder was deleted.');

export const answerFolders: Answered[] = [
  answer(listFolders, {}, (_, app) => ({ ok: true, folders: foldersOf(app).sort((a, b) => a.name.localeCompare(b.name)) })),
  answer(createFolder, { name, kind: kind.optional() }, async (sent, app) => {
    if (!sent.name) return unnamed();
    const { folder, isNew } = await folderNamed(app, sent.name, 'user', sent.kind);
    return isNew ? { ok: true, id: folder.id, folder } : taken(folder);
  }),
  answer(updateFolder, { id: z.string(), name, kind }, async ({ id, ...fields }, app) => {
    if (!fields.name) return unnamed();
    const other = called(app, fields.name);
    if (other && other.id !== id) return taken(other);
    return (await app.store.patch('folder', id, fields))
      ? { ok: true, warnings: await app.use(fileMoves)(() => bringAlong(app, id)) }
      : gone();
  }),
  answer(deleteFolder, { id: z.string() }, async ({ id }, { store }) => {
    if (!store.get('folder', id)) return gone();
    await store.remove('folder', id);
    return { ok: true, keptFiles: (await store.find('document', { entityId: id, entityType: 'folder' })).length };
  }),
];
