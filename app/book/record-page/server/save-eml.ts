import { mkdirSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { safeFileName } from '#core/server/file-names.ts';
import { make } from '#core/server/platform/os-open.ts';
import { refuse } from '#core/server/reply.ts';
import { messageFiles } from '#mail/mailbox/server/door.ts';
import { saveEml } from '../shared/report-routes.ts';

/** A file of that name that is there already stays: the new one gets a number. */
function write(folder: string, name: string, text: string): string {
  const [, stem = name, ending = ''] = /^(.*?)(\.[^.]*)?$/.exec(name) ?? [];
  for (let copy = 1; ; copy++) {
    const path = join(folder, copy === 1 ? name : `${stem} (${copy})${ending}`);
    try {
      writeFileSync(path, text, { flag: 'wx', mode: 0o600 });
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

const sent = { filename: z.string(), eml: z.string().min(1), openFolder: z.boolean().optional() };

export const answerSaveEml: Answered = answer(
  saveEml,
  sent,
  async ({ filename, eml, openFolder }, { dataDir, use }) => {
    const name = safeFileName(basename(filename.replaceAll('\\', '/')));
    if (!name) return refuse(400, 'The file needs a name.');
    const folder = join(dataDir, 'out');
    mkdirSync(folder, { recursive: true });
    const path = write(folder, name, await use(messageFiles).withPictureParts(eml));
    if (openFolder) make().open(folder);
    return { ok: true, path };
  },
  { maxBytes: 60_000_000 },
);
