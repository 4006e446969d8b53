import { createReadStream } from 'node:fs';
import { readFile, rm, stat } from 'node:fs/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { sameBytes } from '#core/server/move-file.ts';
import { make } from '#core/server/platform/os-open.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { isTableName } from '#core/shared/records.ts';
import { meantType } from '#book/companies/server/door.ts';
import { largestFile } from '#mail/composer/shared/compose.ts';
import * as routes from '../../shared/document.ts';
import { orgShelf, type Document, type Filed, type NewDocument, type Owner } from '../../shared/document.ts';
import { vaultRoot } from '../vault/root.ts';
import { _vaultRoot, recordOf } from '../vault/tree.ts';
import { readChanged } from '../extraction/extraction.ts';
import { fileBytes, fileOrReuse, sourceAt, takeOver, whyNotTaken } from './filing.ts';
import { asDownload, asShown } from './inline.ts';
import { fileMoves, refile, remove, renameFile } from './moving.ts';
import { _uploadIsImage } from './pictures.ts';
import { findFile, type StoredFile } from './stored-file.ts';

const megabyte = 1024 ** 2;

function withOwner<Sent extends Owner, Answer>(app: App, sent: Sent, work: (sent: Sent) => Answer): Answer | Reply {
  const owner = { ...sent, entityType: meantType(app.store, sent.entityType, sent.entityId) };
  const isShelf = owner.entityType === orgShelf.entityType && owner.entityId === orgShelf.entityId;
  const record = recordOf(app, owner);
  return isShelf || (record && !record['deleted']) ? work(owner) : refuse(404, 'The record of this file was not found.');
}

async function upload(
  app: App,
  { dataB64, sourcePath, source, ...sent }: NewDocument & { dataB64: string; sourcePath?: string; source?: string },
): Promise<Filed | Reply> {
  // A fetched photo is now and then the site's error page.
  if (/^image\/(jpeg|png|gif|bmp|webp|heic|avif)$/i.test(sent.mimeType) && !_uploadIsImage(dataB64))
    return refuse(400, `“${sent.filename}” is not the picture that it says it is.`);
  const document = await fileBytes(app, sent, Buffer.from(dataB64, 'base64'), source ? { source } : {});
  if (sourcePath && (await sourceAt(app, sourcePath)) === 'loose' && (await sameBytes(sourcePath, document.absPath ?? '')))
    await rm(sourcePath).catch((error: Error) => app.log(`[documents] the source of ${document.id} stays: ${error.message}`));
  return { ok: true, document };
}

async function byPath(app: App, { sourcePath, ...sent }: NewDocument & { sourcePath: string }): Promise<Filed | Reply> {
  const source = await sourceAt(app, sourcePath);
  if (source === 'folder') return refuse(400, whyNotTaken.folder);
  if (source === 'none') return refuse(404, 'There is no file at that path.', { sendBytes: true });
  if (source === 'own') return refuse(403, whyNotTaken.own);
  return {
    ok: true,
    document: await (source === 'filed' ? fileBytes(app, sent, createReadStream(sourcePath)) : takeOver(app, sent, sourcePath)),
  };
}

async function withFile<Answer>(app: App, id: string, work: (file: StoredFile) => Answer | Promise<Answer>): Promise<Answer | Reply> {
  const found = await findFile(app, id);
  return found instanceof Reply ? found : work(found);
}

async function change({ store }: App, id: string, fields: Partial<Document>): Promise<{ ok: true } | Reply> {
  return (await store.patch('document', id, fields)) ? { ok: true } : refuse(404, 'This document was deleted.');
}

const id = z.string();
const owner = { entityType: z.string().refine(isTableName, 'there is no such type'), entityId: z.string() };
const described = { ...owner, filename: z.string(), mimeType: z.string().default('') };

export const answerFiling: Answered[] = [
  answer(
    routes.fileDocument,
    described,
    (sent, app, { req }) => withOwner(app, sent, async (given) => ({ ok: true as const, ...(await fileOrReuse(app, given, req)) })),
    { rawBody: true },
  ),
  answer(
    routes.uploadDocument,
    { ...described, dataB64: z.string(), sourcePath: z.string().optional(), source: z.string().optional() },
    (sent, app) => withOwner(app, sent, (given) => upload(app, given)),
    { maxBytes: 140 * megabyte },
  ),
  answer(routes.fileByPath, { ...described, sourcePath: z.string() }, (sent, app) => withOwner(app, sent, (given) => byPath(app, given))),

  answer(routes.documentFile, { id, inline: z.coerce.number().pipe(z.literal(1)).optional() }, (sent, app) =>
    withFile(app, sent.id, ({ path, name, document }) => {
      if (sent.inline) readChanged(app, [document]);
      return sent.inline ? asShown(app, path, name, document.mimeType) : asDownload(name, createReadStream(path));
    }),
  ),
  answer(routes.documentBytes, { docId: id }, ({ docId }, app) =>
    withFile(app, docId, ({ path, name }) => asDownload(name, createReadStream(path))),
  ),
  answer(routes.readDocument, { docId: id }, ({ docId }, app) =>
    withFile(app, docId, async ({ path, name, document }) => {
      const { size } = await stat(path);
      if (size > largestFile) return refuse(413, `${name} is over 5 MB`);
      return { ok: true as const, name, mime: document.mimeType || 'application/octet-stream', size, data: await readFile(path, 'base64') };
    }),
  ),
  answer(routes.revealDocument, { docId: id }, async ({ docId }, app) => {
    const file = await findFile(app, docId);
    const found = !(file instanceof Reply);
    const isShown = found ? make().reveal(file.path) : make().open((await app.use(vaultRoot)._vaultEnsure()) ?? _vaultRoot(app));
    return isShown ? { ok: true, found } : refuse(500, 'The file manager could not be started.');
  }),

  answer(routes.renameDocument, { id, filename: z.string() }, (sent, app) =>
    app.use(fileMoves)(() =>
      withFile(app, sent.id, async (file) => ({ ok: true as const, ...(await renameFile(app, file, sent.filename)) })),
    ),
  ),
  answer(routes.refileDocument, { ...owner, docId: id }, ({ docId, ...sent }, app) =>
    withOwner(app, sent, (to) =>
      app.use(fileMoves)(() => withFile(app, docId, async (file) => ({ ok: true as const, moved: await refile(app, file, to) }))),
    ),
  ),
  answer(routes.setCategory, { docId: id, category: z.string().trim().max(60) }, ({ docId, category }, app) =>
    change(app, docId, { docCategory: category, docCategorySetBy: 'user' }),
  ),
  answer(
    routes.setThumb,
    {
      docId: id,
      dataUrl: z
        .string()
        .max(megabyte)
        .regex(/^data:image\/(png|jpeg|webp);base64,[\w+/=]+$/),
    },
    ({ docId, dataUrl }, app) => change(app, docId, { thumb: dataUrl }),
  ),
  answer(routes.removeDocument, { id }, async (sent, app) => {
    await remove(app, sent.id);
    return { ok: true };
  }),
];
