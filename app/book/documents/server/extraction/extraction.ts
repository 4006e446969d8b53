import { existsSync, type Stats } from 'node:fs';
import { stat } from 'node:fs/promises';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { Reply } from '#core/server/reply.ts';
import { pause } from '#core/server/pause.ts';
import type { Lite } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Document } from '../../shared/document.ts';
import type { Extraction } from '../../shared/extraction.ts';
import { _emlIsEml, _zvIsImageDoc, extensionOf, isMedia } from '../../shared/file-kind.ts';
import type { Invite } from '../../shared/invite.ts';
import { findFile } from '../documents/stored-file.ts';
import type { TextExtraction } from '../door.ts';
import { followDocument } from '../files/expenses.ts';
import { extractText, mostChars } from './extract-text.ts';
import { _emlExtractFromPath } from './mail-text.ts';
import { _coverRead, _zvVisionExtract } from './vision.ts';

async function _extractAny(app: App, path: string, mimeType: string, filename: string): Promise<Extraction & { invite?: Invite }> {
  try {
    if (isMedia(filename, mimeType)) return { text: '', method: 'media' };
    if (_emlIsEml(filename, mimeType)) return await _emlExtractFromPath(app, path);
    if (_zvIsImageDoc(filename, mimeType)) return await _zvVisionExtract(app, path);
  } catch (error) {
    return { text: '', method: 'none', error: `This file could not be read: ${reasonOf(error)}` };
  }
  const read = await extractText(path, mimeType, filename);
  if (read.error || extensionOf(filename || path) !== 'pdf') return read;
  const cover = await _coverRead(app, path, read.text).catch(() => '');
  return cover ? { ...read, text: `${read.text}\n\n${cover}`.trim(), cover: true } : read;
}

async function _extractApply(app: App, docId: string): Promise<Extraction | null> {
  const file = await findFile(app, docId);
  if (file instanceof Reply) return null;
  // Looked at first: what is written while it is read is read next time.
  const { size, mtimeMs } = await stat(file.path);
  const { invite, ...read } = await _extractAny(app, file.path, file.document.mimeType ?? '', file.name);
  const now = app.store.get('document', docId);
  if (!now) return null;
  // It was renamed, refiled or moved by hand under the reader's hands.
  if (read.error && (now.absPath !== file.document.absPath || !existsSync(file.path))) return _extractApply(app, docId);
  const text = read.text.slice(0, mostChars).replaceAll('\0', '');
  const fields = {
    // A reader that fails takes nothing away of what an earlier one got.
    ...(!(read.error && now.extractedText) && { extractedText: text, textLength: text.length, extractMethod: read.method }),
    textExtractedAt: new Date(app.now()).toISOString(),
    textFileAt: mtimeMs,
    size,
    extractError: read.error,
    pages: read.numpages,
    slides: read.slides,
    sheets: read.sheets,
    invite,
  };
  await app.store.patch('document', docId, fields as Partial<Document>, { actor: 'system' });
  await followDocument(app, docId);
  const document = app.store.get('document', docId);
  if (document) for (const hook of app.gather('afterExtract')) app.after('what follows an extraction', 0, () => hook(document, app));
  return { ...read, text };
}

/** New documents are read one after another: each takes a thread, and a hundred may be dropped at once. */
export interface ExtractionQueue {
  add(docId: string): void;
  /** Whether this document waits or is being read. */
  has(docId: string): boolean;
  /** Resolves when this document waits no more; without one, when none does. */
  done(docId?: string): Promise<void>;
}
export const extractionQueue: Service<ExtractionQueue> = service('documents that wait to be read');

export function makeExtractionQueue(app: App): ExtractionQueue {
  const waiting: string[] = [];
  const pending = new Map<string, PromiseWithResolvers<void>>();
  let isRunning = false;

  /** Each is a job of its own, so that a server that closes waits for one and not for all. */
  function next(): void {
    // Pictures are read by the AI, which nobody can ask behind the App Lock.
    const docId = app.config.isLocked() ? undefined : waiting.shift();
    isRunning = Boolean(docId);
    if (!docId) return;
    app.after('the text of a document', 0, async () => {
      await _extractApply(app, docId).catch((error: unknown) => app.log(`[documents] extract error: ${reasonOf(error)}`));
      if (!waiting.includes(docId)) {
        pending.get(docId)?.resolve();
        pending.delete(docId);
      }
      next();
    });
  }
  app.config.whenOpen(() => isRunning || next());
  return {
    add(docId) {
      if (!waiting.includes(docId)) waiting.push(docId);
      if (!pending.has(docId)) pending.set(docId, Promise.withResolvers());
      if (!isRunning) next();
    },
    has: (docId) => pending.has(docId),
    async done(docId) {
      await Promise.all([...pending].flatMap(([id, { promise }]) => (!docId || id === docId ? [promise] : [])));
    },
  };
}

type Known = 'textExtractedAt' | 'textFileAt' | 'absPath' | 'size';
type ReadFile = Readonly<Lite<Known>> | Pick<Document, 'id' | Known>;

type IsChanged = (file: Stats, known: ReadFile) => boolean;
/** Every file that is copied to another computer has a new time; such an archive is not read again, as the AI may have a part in it. */
const hasNewSize: IsChanged = (file, { size }) => size !== undefined && file.size !== Number(size);
const hasNewTime: IsChanged = (file, known) => (known.textFileAt ? file.mtimeMs !== known.textFileAt : hasNewSize(file, known));

/** Reads anew what another program has written on since. Nobody waits for it. */
export function readChanged(app: App, documents: readonly ReadFile[], isChanged: IsChanged = hasNewTime): void {
  const queue = app.use(extractionQueue);
  app.after('files that another program has written on', 0, async () => {
    for (const known of documents) {
      const due = pause();
      if (due) await due;
      const { id, textExtractedAt, absPath } = known;
      if (!textExtractedAt || queue.has(id)) continue;
      // Most are as they were: their records, which hold the whole text, need not be read.
      const there = absPath ? await stat(String(absPath)).catch(() => undefined) : undefined;
      if (there && !isChanged(there, known)) continue;
      const file = await findFile(app, id);
      if (!(file instanceof Reply) && isChanged(await stat(file.path), known)) queue.add(id);
    }
  });
}

/** Reads what was filed just before the last quit, and what earlier versions could not read. */
export async function readWaiting(app: App): Promise<void> {
  const queue = app.use(extractionQueue);
  const documents = await app.store.findLiteSoon('document', ['textExtractedAt', 'textFileAt', 'absPath', 'size']);
  // What was filed since the start is on its way already.
  for (const { id, textExtractedAt, absPath } of documents) if (absPath && !textExtractedAt && !queue.has(id)) queue.add(id);
  readChanged(app, documents, hasNewSize);
}

export function makeTextExtraction(app: App): TextExtraction {
  return {
    _extractAny: _extractAny.bind(null, app),
    _extractApply: _extractApply.bind(null, app),
    settled: () => app.use(extractionQueue).done(),
  };
}
