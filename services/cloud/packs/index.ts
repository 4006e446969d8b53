// The place from which installs fetch renewed industry packs. Its setting PACKS names a folder that `sign.ts` beside this
// file has written: the packs, their signatures and the list of them. The signing key never lies here.
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { Reply } from '#core/server/reply.ts';
import { cloudPaths } from '#core/shared/addresses.ts';
import { forAnyone, Refusal, type CloudService } from '../cloud.ts';

const file = z.string().regex(/^[a-z][a-z0-9_]*\.(?:json|sig)$/, 'there is no such file');

export const packs: CloudService = {
  endpoints: [
    forAnyone({ method: 'GET', path: `${cloudPaths.siteBaseUrl}/packs/:file` }, { file }, async (sent, cloud) => {
      const folder = cloud.setting('PACKS');
      const text = folder && (await readFile(join(folder, sent.file), 'utf8').catch(() => undefined));
      if (text === undefined || !folder) throw new Refusal(404, 'There is no such pack.');
      return new Reply(200, { 'content-type': 'text/plain; charset=utf-8', 'cache-control': 'no-cache' }, text);
    }),
  ],
};
