import { mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { disposition } from '#core/server/file-names.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { exportIcs, exportStage, exportVcard } from '../../shared/exports.ts';
import { recordType } from '../record-type.ts';
import type { BuiltFile } from './content-lines.ts';
import { _icsFor } from './ics.ts';
import { _vcardFor } from './vcard.ts';

const missing = 'There is nothing to export for this record.';
const oneDay = 24 * 60 * 60_000;

function download(file: BuiltFile | undefined): Reply {
  if (!file) return refuse(404, missing);
  return new Reply(
    200,
    { 'content-type': `${file.mime}; charset=utf-8`, 'content-disposition': disposition('attachment', file.filename) },
    file.text,
  );
}

/** Each record has a folder of its own, so that namesakes never replace one another under a drag. */
async function stage(folder: string, owner: string, { filename, text }: BuiltFile): Promise<string> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  for (const old of await readdir(folder)) {
    const path = join(folder, old);
    if ((await stat(path)).mtimeMs < Date.now() - oneDay) await rm(path, { recursive: true, force: true });
  }
  const own = join(folder, owner.replace(/[^\w-]/g, '_'));
  await mkdir(own, { recursive: true });
  await writeFile(join(own, filename), text);
  return join(own, filename);
}

export const answerExports: Answered[] = [
  answer(exportVcard, { type: recordType, id: z.string() }, ({ type, id }, { store }) => download(_vcardFor(store, type, id))),
  answer(exportIcs, { id: z.string() }, ({ id }, { store }) => download(_icsFor(store, id))),
  answer(
    exportStage,
    { kind: z.enum(['vcard', 'ics']), type: recordType.optional(), id: z.string() },
    async ({ kind, type = 'contact', id }, { store, dataDir }) => {
      const file = kind === 'ics' ? _icsFor(store, id) : _vcardFor(store, type, id);
      return file
        ? { ok: true, path: await stage(join(dataDir, 'out', 'exports'), `${kind}-${type}-${id}`, file) }
        : { ok: false, error: missing };
    },
  ),
];
