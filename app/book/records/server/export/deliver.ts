import { mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { basename, isAbsolute, join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Access, type Answered } from '#core/server/feature.ts';
import { readBody } from '#core/server/http/body.ts';
import { fromHome } from '#core/server/home-folder.ts';
import { isLoopback } from '#core/server/outbound/address.ts';
import { refuse, Reply } from '#core/server/reply.ts';
import { troubleOf } from '#core/server/trouble.ts';
import { exportToCloud, exportToFolder } from '../../shared/export-delivery.ts';

const largest = 500 * 1024 * 1024;
const byFile: Access = { rawBody: true, maxBytes: largest };
const name = z
  .string()
  .transform((given) => basename(given).replace(/[\0<>:"|?*\\]/g, '_'))
  .refine((given) => /[^.\s]/.test(given), 'the file needs a name');

export const answerDeliveries: Answered[] = [
  answer(
    exportToFolder,
    { name },
    async (sent, app, { req }) => {
      const folder = fromHome(app, app.loadConfig().exportFolder ?? '');
      if (!isAbsolute(folder)) return refuse(400, 'Name the folder for exports in Settings → Export & backup first.');
      const file = await readBody(req, largest);
      return file instanceof Reply ? file : intoFolder(folder, sent.name, file);
    },
    byFile,
  ),
  answer(
    exportToCloud,
    { name },
    async (sent, app, { req }) => {
      const address = cloudAddress(app, sent.name);
      if (!address) return refuse(400, 'Name the https:// address of your database in Settings → Export & backup first.');
      const file = await readBody(req, largest);
      return file instanceof Reply ? file : intoCloud(app, address, file);
    },
    byFile,
  ),
];

async function intoFolder(folder: string, fileName: string, file: Buffer): Promise<Reply | { ok: true; path: string }> {
  const path = join(folder, fileName);
  // A disk that gets full takes a part of a file, and must leave today's earlier export whole.
  const partial = `${path}.partial`;
  try {
    await mkdir(folder, { recursive: true });
    await writeFile(partial, file);
    await rename(partial, path);
    return { ok: true, path };
  } catch (error) {
    const known = troubleOf(error, 'The export could not be saved');
    return refuse(400, known ?? `The folder for exports can’t be written to: ${(error as Error).message}`);
  } finally {
    await rm(partial, { force: true }).catch(() => {});
  }
}

/** Where the snapshot goes in the user's own database; its secret never travels in the clear. */
function cloudAddress(app: App, fileName: string): URL | null {
  const { exportFirebaseUrl = '', exportFirebaseAuth = '' } = app.loadConfig();
  const key = fileName.replace(/\.json$/i, '').replace(/[.$#[\]/]/g, '_');
  const address = URL.parse(`${exportFirebaseUrl.trim().replace(/\/+$/, '')}/${encodeURIComponent(key)}.json`);
  if (!address || !(address.protocol === 'https:' || isLoopback(address.hostname))) return null;
  if (exportFirebaseAuth) address.searchParams.set('auth', exportFirebaseAuth);
  return address;
}

async function intoCloud(app: App, address: URL, file: Buffer): Promise<Reply | { ok: true }> {
  const sent: RequestInit = { method: 'PUT', headers: { 'content-type': 'application/json' }, body: new Uint8Array(file) };
  const answered = await app.fetch('Saving an export in your own database', address, sent).catch((error: Error) => error);
  if (answered instanceof Error) return refuse(502, `Your database can’t be reached: ${answered.message}`);
  return answered.ok ? { ok: true } : refuse(502, `Your database refused the export: HTTP ${answered.status}`);
}
