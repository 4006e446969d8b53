import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, readFile, rm, rmdir, stat } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { decodeText } from '#core/server/csv.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { safeFileName } from '#core/server/file-names.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { isTableName, newId, tableName, type AnyRecord } from '#core/shared/records.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import { _docCategoryOf } from '../../shared/document-category.ts';
import { largestFile } from '#mail/composer/shared/compose.ts';
import { documentFile, fileDocument, readDocument, removeDocument, type Document, type NewDocument } from '../../shared/document.ts';
import { isText } from '../../shared/file-kind.ts';
import { asDownload, asShown } from './inline.ts';
import { searchable } from './searchable.ts';
import { filesFolder, findFile, ownDocuments } from './stored-file.ts';

/** What stands in the way here must not hide why the file could not be kept. */
async function clear(folder: string): Promise<void> {
  await rm(folder, { recursive: true, force: true }).catch(() => {});
}

/** Keeps the bytes in a folder of their own, so that two files of one name stand side by side. */
async function keep(folder: string, filename: string, bytes: Readable): Promise<string> {
  await mkdir(folder, { recursive: true });
  const path = join(folder, filename);
  try {
    await pipeline(bytes, createWriteStream(path, { mode: 0o600, flush: true }));
    return path;
  } catch (error) {
    await clear(folder);
    throw error;
  }
}

const longestRead = 5 * 1024 ** 2;

export async function file(app: App, { entityType, entityId, filename: given, mimeType }: NewDocument, bytes: Readable): Promise<Document> {
  const id = newId('Doc-', 6);
  const filename = safeFileName(given) || 'file';
  const absPath = await keep(join(ownDocuments(app), id), filename, bytes);
  const { size } = await stat(absPath);
  const docCategory = _docCategoryOf(filename);
  const words =
    isText(filename, mimeType) && size <= longestRead
      ? searchable(decodeText(await readFile(absPath)))
      : { extractedText: '', textExtractedAt: '' };
  const stored = app.store.put('document', {
    id,
    cardId: `Card-${id}`,
    entityType,
    entityId,
    filename,
    mimeType: mimeType || 'application/octet-stream',
    size,
    relPath: relative(filesFolder(app), absPath).replaceAll(sep, '/'),
    absPath,
    vaultPath: absPath,
    uploadedAt: new Date(app.now()).toISOString(),
    ...words,
    ...(docCategory && { docCategory }),
  });
  const document = await stored.catch(async (error) => {
    // Nobody would find it, and on a full disk each further try would leave another.
    await clear(dirname(absPath));
    throw error;
  });
  await app.store.link(id, entityId);
  return document;
}

/** The user's folder of this name; it is made when there is none. */
function folderNamed({ store }: App, name: string): AnyRecord | Promise<AnyRecord> {
  const folders = tableName('folder');
  const known = store.getAll(folders).find((one) => !one['deletedAt'] && comparable(one['name']) === comparable(name));
  return known ?? store.put(folders, { id: newId('Fld-', 5), name, kind: 'plain' }, { actor: 'system' });
}

export async function fileInFolder(app: App, folder: string, filename: string, mimeType: string, bytes: Uint8Array): Promise<Document> {
  const { id } = await folderNamed(app, folder);
  return file(app, { entityType: 'folder', entityId: id, filename, mimeType }, Readable.from([bytes]));
}

export const answerFiling: Answered[] = [
  answer(documentFile, { id: z.string(), inline: z.coerce.number().pipe(z.literal(1)).optional() }, async ({ id, inline }, app) => {
    const found = await findFile(app, id);
    if (found instanceof Reply) return found;
    return inline ? asShown(found.path, found.name, found.document.mimeType) : asDownload(found.name, createReadStream(found.path));
  }),
  answer(readDocument, { docId: z.string() }, async ({ docId }, app) => {
    const found = await findFile(app, docId);
    if (found instanceof Reply) return found;
    const { name, path, document } = found;
    if ((await stat(path)).size > largestFile) return refuse(413, `${name} is over 5 MB`);
    const bytes = await readFile(path);
    return { ok: true, name, mime: document.mimeType || 'application/octet-stream', size: bytes.length, data: bytes.toString('base64') };
  }),
  answer(
    fileDocument,
    {
      entityType: z.string().refine(isTableName, 'there is no such type'),
      entityId: z.string(),
      filename: z.string(),
      mimeType: z.string(),
    },
    async (sent, app, { req }) => {
      if (!app.store.get(tableName(sent.entityType), sent.entityId)) return refuse(404, 'The record of this file was not found.');
      return { ok: true, document: await file(app, sent, req) };
    },
    { rawBody: true },
  ),
  answer(removeDocument, { id: z.string() }, async ({ id }, app) => {
    const found = await findFile(app, id);
    for (const other of app.store.getLinked(id)) await app.store.unlink(id, other);
    await app.store.remove('document', id);
    if (found instanceof Reply) return { ok: true };
    await rm(found.path);
    // Stays when it holds other files.
    await rmdir(dirname(found.path)).catch(() => {});
    return { ok: true };
  }),
];
