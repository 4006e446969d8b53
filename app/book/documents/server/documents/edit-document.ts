import { isUtf8 } from 'node:buffer';
import { readFile, rename, stat, writeFile } from 'node:fs/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { inThread } from '#core/server/thread.ts';
import type { CellsJob } from '#core/server/workbook/save-cells.ts';
import { workbookLimits } from '#core/server/workbook/workbook.ts';
import { documentSheet, saveSheet, saveText } from '../../shared/document.ts';
import { isText } from '../../shared/file-kind.ts';
import { textExtraction } from '../door.ts';
import { extractionQueue } from '../extraction/extraction.ts';
import { stampOf } from './inline.ts';
import { ownFile } from './moving.ts';
import { readSheet } from './read-sheet.ts';
import { findFile, type StoredFile } from './stored-file.ts';

/** Spreadsheet programs take a text without this mark for one in their own code page. */
const mark = '\ufeff';

/** A text as its file has them: with the ends of its lines, which a browser's text box changes, and with that mark where it had one or was in another charset. */
async function likeBefore(path: string, text: string): Promise<string> {
  const bytes = await readFile(path);
  const lines = bytes.includes('\r\n') ? text.replace(/\r?\n/g, '\r\n') : text;
  return !isUtf8(bytes) || bytes.indexOf(mark) === 0 ? mark + lines : lines;
}

/** The old text or the new one stands in the file at any moment. */
export async function writeText(
  app: App,
  { document, path, name }: StoredFile,
  text: string,
): Promise<{ ok: true; reextracted: boolean } | Reply> {
  if (!isText(name, document.mimeType)) return refuse(400, 'Only files of plain text can be written on here.');
  const written = await likeBefore(path, text);
  await writeFile(`${path}.new`, written, { mode: 0o600, flush: true });
  await rename(`${path}.new`, path);
  await app.store.patch('document', document.id, { size: Buffer.byteLength(written) });
  const read = await app.use(textExtraction)._extractApply(document.id);
  return { ok: true, reextracted: Boolean(read && !read.error) };
}

async function writeSheet(app: App, { document }: StoredFile, job: CellsJob): Promise<{ ok: true; sheet: string } | Reply> {
  const thread = new URL('../../../../core/server/workbook/save-cells-thread.ts', import.meta.url);
  const sheet = await inThread<CellsJob, string>(thread, job, workbookLimits).catch((error: Error) => refuse(400, error.message));
  if (sheet instanceof Reply) return sheet;
  await app.store.patch('document', document.id, { size: (await stat(job.path)).size });
  app.use(extractionQueue).add(document.id);
  return { ok: true, sheet };
}

const id = z.string();
const large = { maxBytes: 50 * 1024 ** 2 };

export const answerEdits: Answered[] = [
  answer(
    saveText,
    { id, text: z.string(), since: z.string().optional() },
    async (sent, app) => {
      const now = await findFile(app, sent.id);
      if (sent.since && !(now instanceof Reply) && sent.since !== (await stampOf(now.path)))
        return refuse(409, 'This file has changed since you opened it.', { isNewer: true });
      const found = await ownFile(app, sent.id);
      return found instanceof Reply ? found : writeText(app, found, sent.text);
    },
    large,
  ),
  answer(documentSheet, { id, sheet: z.coerce.number().int().min(0).optional() }, async (sent, app) => {
    const found = await findFile(app, sent.id);
    return found instanceof Reply ? found : readSheet({ path: found.path, sheet: sent.sheet ?? 0 });
  }),
  answer(
    saveSheet,
    { id, sheet: z.number().int().min(0), grid: z.array(z.array(z.string().nullable()).nullable()) },
    async (sent, app) => {
      const found = await ownFile(app, sent.id);
      return found instanceof Reply ? found : writeSheet(app, found, { path: found.path, sheet: sent.sheet, grid: sent.grid });
    },
    large,
  ),
];
