import { existsSync } from 'node:fs';
import { lstat, mkdir, open, realpath, rm, stat } from 'node:fs/promises';
import { basename, extname, isAbsolute, join, relative, sep } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { App } from '#core/server/app.ts';
import { homeFolder } from '#core/server/home-folder.ts';
import { insideFolder, liesIn } from '#core/server/inside-folder.ts';
import { isTaken, moveAnew, sameBytes } from '#core/server/move-file.ts';
import { Refusal, Reply } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { _docCategoryOf } from '../../shared/document-category.ts';
import type { Document, NewDocument, Owner } from '../../shared/document.ts';
import { _vaultFileTypeFolder, isMedia } from '../../shared/file-kind.ts';
import type { DocumentFiling, Place } from '../door.ts';
import { extractionQueue } from '../extraction/extraction.ts';
import { vaultRoot } from '../vault/root.ts';
import { _vaultHome, _vaultRoot, _vaultSafe, recordOf } from '../vault/tree.ts';
import { documentFolders, filesFolder, findFile, pathFields, pruneAbove, withSuffix } from './stored-file.ts';

/** The folder of an account's files: the one that somebody renamed by hand, as long as it holds nobody else's. */
async function folderNow(app: App, owner: Owner): Promise<string> {
  const { typeFolder, recName } = _vaultHome(app, owner);
  const all = join(_vaultRoot(app), typeFolder);
  if (!recName || existsSync(join(all, recName))) return recName;
  const account = firstText(recordOf(app, owner) ?? {}, 'companyId') || owner.entityId;
  const folders = new Set<string>();
  for (const { id } of await app.store.find('document', { entityId: account })) {
    const file = await findFile(app, id);
    if (!(file instanceof Reply)) folders.add(liesIn(all, file.path) ? relative(all, file.path).split(sep)[0]! : '');
  }
  const [folder = ''] = folders;
  if (folders.size !== 1 || !folder) return recName;
  const filed = (await app.store.findLiteSoon('document', ['absPath', 'entityType', 'entityId'])) as Partial<Document>[];
  const isOthers = ({ absPath = '', entityType = '', entityId = '' }: Partial<Document>): boolean =>
    liesIn(join(all, folder), absPath) && _vaultHome(app, { entityType, entityId }).recName !== recName;
  return filed.some(isOthers) ? recName : folder;
}

/** A new file's place, or that of the document `docId`, which moves to where its record's name leads. */
export async function _docPlace(app: App, { filename, mimeType, ...owner }: NewDocument, docId?: string): Promise<Place> {
  await app.use(vaultRoot)._vaultEnsure();
  const safeName = _vaultSafe(filename) || 'file';
  const { typeFolder, recName } = _vaultHome(app, owner);
  const folder = docId ? recName : await folderNow(app, owner);
  const docDir = join(_vaultRoot(app), typeFolder, folder, _vaultFileTypeFolder(safeName, mimeType));
  await mkdir(docDir, { recursive: true });
  const fullPath = join(docDir, safeName);
  const id = docId ?? newId('Doc-', 6);
  return { docId: id, safeName, docDir, fullPath, altPath: withSuffix(fullPath, id.slice(-6)) };
}

/** Has a file put at the place's first free path; `put` must fail where one stands. */
export async function putAt<Result>(
  { fullPath, altPath }: Pick<Place, 'fullPath' | 'altPath'>,
  put: (path: string) => Promise<Result>,
): Promise<[path: string, Result]> {
  try {
    return [fullPath, await put(fullPath)];
  } catch (error) {
    if (!isTaken(error)) throw error;
    return [altPath, await put(altPath)];
  }
}

export async function _docRecordFor(
  app: App,
  ...[owner, { docId: id, safeName, fullPath }, mimeType, more]: Parameters<DocumentFiling['_docRecordFor']>
): Promise<Document> {
  const now = new Date(app.now()).toISOString();
  const docCategory = _docCategoryOf(safeName);
  const hasNoText = isMedia(safeName, mimeType);
  const document = await app.store.put('document', {
    id,
    cardId: `Card-${id}`,
    entityType: owner.entityType,
    entityId: owner.entityId,
    filename: safeName,
    mimeType: mimeType || 'application/octet-stream',
    size: (await stat(fullPath)).size,
    ...pathFields(app, fullPath),
    uploadedAt: now,
    extractedText: '',
    textExtractedAt: hasNoText ? now : '',
    ...(hasNoText && { extractMethod: 'media' }),
    ...(docCategory && { docCategory }),
    ...more,
  });
  await app.store.link(id, owner.entityId).catch(() => {});
  if (!hasNoText) app.use(extractionQueue).add(id);
  return document;
}

/** Writes new bytes to their place and hands the path on; when either fails, no file is left that nobody would find. */
async function written<Result>(
  app: App,
  place: Place,
  bytes: Uint8Array | Readable,
  then: (path: string) => Promise<Result>,
): Promise<Result> {
  const [path, handle] = await putAt(place, (free) => open(free, 'wx', 0o600));
  try {
    await pipeline(bytes instanceof Readable ? bytes : Readable.from([bytes]), handle.createWriteStream({ flush: true }));
    return await then(path);
  } catch (error) {
    await rm(path, { force: true }).catch(() => {});
    await pruneAbove(app, path);
    throw error;
  }
}

export async function fileBytes(app: App, sent: NewDocument, bytes: Uint8Array | Readable, more?: Partial<Document>): Promise<Document> {
  const place = await _docPlace(app, sent);
  return written(app, place, bytes, (fullPath) => _docRecordFor(app, sent, { ...place, fullPath }, sent.mimeType, more));
}

/** The file of another of the record's documents that holds the same bytes. */
async function twinOf(app: App, { entityType, entityId }: Owner, path: string): Promise<string | undefined> {
  const { size } = await stat(path);
  for (const { id } of await app.store.find('document', { entityId, entityType, size })) {
    const found = await findFile(app, id);
    const isOther = !(found instanceof Reply) && found.path !== path && extname(found.path) === extname(path);
    if (isOther && (await sameBytes(found.path, path))) return found.path;
  }
  return undefined;
}

/** The same, but bytes that the record has already are not kept twice. */
export async function fileOrReuse(app: App, sent: NewDocument, bytes: Readable): Promise<{ document: Document; reused?: true }> {
  const place = await _docPlace(app, sent);
  return written(app, place, bytes, async (path) => {
    const twin = await twinOf(app, sent, path);
    if (twin) await rm(path);
    const document = await _docRecordFor(app, sent, { ...place, fullPath: twin ?? path }, sent.mimeType);
    return { document, ...(twin && { reused: true as const }) };
  });
}

/** What a path from outside names: a `loose` file that may be moved, a `filed` one, one of the app's `own`, a `folder`, or `none`. */
export async function sourceAt(app: App, path: string): Promise<'loose' | 'filed' | 'own' | 'folder' | 'none'> {
  const there = isAbsolute(path) ? await lstat(path).catch(() => undefined) : undefined;
  if (!there?.isFile()) return there?.isDirectory() ? 'folder' : 'none';
  const liesInAny = async (folders: string[]): Promise<boolean> =>
    (await Promise.all(folders.map((folder) => insideFolder(folder, path)))).some(Boolean);
  if (await liesInAny(documentFolders(app))) return 'filed';
  const real = await realpath(path);
  const home = await insideFolder(app.dataDir, homeFolder(app));
  if (home && (await insideFolder(home, real))) return 'loose';
  return (await liesInAny([app.dataDir, app.store.folder, filesFolder(app)])) ? 'own' : 'loose';
}

export const whyNotTaken = {
  loose: '',
  none: 'no longer there',
  folder: 'This is a folder. Add the files that are in it.',
  filed: 'This file is in the Documents folder already.',
  own: 'This file belongs to the app itself, and stays where it is.',
};

export async function takeOver(app: App, sent: NewDocument, sourcePath: string, more?: Partial<Document>): Promise<Document> {
  const source = await sourceAt(app, sourcePath);
  if (source !== 'loose') throw new Refusal(whyNotTaken[source]);
  const place = await _docPlace(app, sent);
  const [fullPath] = await putAt(place, (free) => moveAnew(sourcePath, free));
  return _docRecordFor(app, sent, { ...place, fullPath, safeName: basename(fullPath) }, sent.mimeType, more).catch(
    async (error: unknown) => {
      await moveAnew(fullPath, sourcePath);
      throw error;
    },
  );
}
