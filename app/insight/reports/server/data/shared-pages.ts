// Copies of reports that somebody shared: a day long, each at a path that can't be guessed.
import { randomBytes } from 'node:crypto';
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { App } from '#core/server/app.ts';
import { plainPage } from '#core/server/http/plain-page.ts';
import { Reply } from '#core/server/reply.ts';

const longestMs = 24 * 3_600_000;
const folderOf = ({ dataDir }: App): string => join(dataDir, 'shared-reports');

async function isOver({ now }: App, path: string): Promise<boolean> {
  return now() - (await stat(path)).mtimeMs > longestMs;
}

export async function keepPage(app: App, html: string): Promise<string> {
  const token = randomBytes(24).toString('hex');
  await mkdir(folderOf(app), { recursive: true });
  await writeFile(join(folderOf(app), `${token}.html`), html, { mode: 0o600 });
  return `/shared-report/${token}`;
}

export async function dropOldPages(app: App): Promise<void> {
  for (const name of await readdir(folderOf(app)).catch(() => [])) {
    const path = join(folderOf(app), name);
    if (await isOver(app, path)) await rm(path, { force: true });
  }
}

/** Whoever wrote the page, no script in it runs, and it is no page of the app's. */
export async function openPage(app: App, token: string): Promise<Reply> {
  if (app.config.isLocked()) return plainPage(423, 'zovira is locked', 'Unlock it, then load this page again.');
  const path = join(folderOf(app), `${token}.html`);
  const html = /^[0-9a-f]{48}$/.test(token) && !(await isOver(app, path).catch(() => true)) && (await readFile(path));
  if (!html) return plainPage(404, 'This report is not here any more', 'Links to reports work for a day. Ask for a new one.');
  const headers = {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'referrer-policy': 'no-referrer',
    'x-content-type-options': 'nosniff',
    'content-security-policy':
      "sandbox allow-popups allow-popups-to-escape-sandbox; default-src 'none'; style-src 'unsafe-inline'; img-src data:; frame-ancestors 'self'",
  };
  return new Reply(200, headers, html);
}
