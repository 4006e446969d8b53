import { copyFile, open, readFile, rename, rm, stat } from 'node:fs/promises';
import Database from 'better-sqlite3';
import type { App } from '#core/server/app.ts';
import { keepEarlierCopy, replaceFile } from '#core/server/files.ts';
import type { Config } from '#core/shared/config.ts';
import type { Staged } from '../shared/routes.ts';
import type { OrgSettings } from './shared-data.ts';
import { putBackWritten } from './written-files.ts';
import { openZip, type ZipEntry, type ZipReader } from '#core/server/zip-reader.ts';

/** The install that a snapshot is put back into. */
type Install = Pick<App, 'log' | 'store' | 'config'>;

/**
 * Lays a snapshot's database and key beside the live ones, to be swapped in at the next start; the configuration is
 * replaced at once. Throws a sentence for a file that holds no database, and has then changed nothing.
 */
export async function _stageSnapshotRestore(install: App, zipPath: string, includeConfig = true): Promise<Staged> {
  const zip = await openZip(zipPath);
  try {
    const dbBytes = await stageDatabase(zip, zipPath, `${install.store.path}.restore`);
    await putBackWritten(install, zip);
    const configRestored = includeConfig && (await restoreConfig(zip, install));
    const key = includeConfig && (await stageKey(zip, install));
    const keyStaged = Boolean(key);
    const also = [configRestored && ' + config', keyStaged && ' + keyfile'].filter(Boolean).join('');
    install.log(`[backup] restore staged: ${dbBytes} bytes${also} — restart to complete`);
    return { staged: true, requiresRestart: true, dbBytes, configRestored, keyStaged, asksPassphrase: key === 'wrapped' };
  } finally {
    await zip.close();
  }
}

/** Browsers unpack what they download: whoever packs the snapshot again has its files in a folder. */
function entryOf({ entries }: ZipReader, file: string): ZipEntry | undefined {
  return entries.find(({ name }) => name.slice(name.indexOf('/') + 1) === file);
}

async function stageDatabase(zip: ZipReader, zipPath: string, staged: string): Promise<number> {
  const partial = `${staged}.partial`;
  try {
    const entry = entryOf(zip, 'zovira.db');
    if (!entry) await copyBook(zipPath, partial);
    else if (entry.bytes < 100 || !(await zip.extract(entry, partial)) || !(await isDatabase(partial)))
      throw new Error('zovira.db in the snapshot is not a valid SQLite database.');
    await rename(partial, staged);
    return entry?.bytes ?? (await stat(staged)).size;
  } finally {
    await rm(partial, { force: true });
  }
}

/** The book that a restore set aside is no snapshot: it is taken back as it is. */
async function copyBook(from: string, to: string): Promise<void> {
  if (await isDatabase(from)) {
    await copyFile(from, to);
    const book = new Database(to);
    const isOurs = book.prepare(`SELECT 1 FROM sqlite_schema WHERE name = '_restored'`).get();
    book.close();
    if (isOurs) return;
  }
  throw new Error('Not a zovira snapshot — zovira.db not found in the zip.');
}

async function isDatabase(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { buffer } = await file.read(Buffer.alloc(15), 0, 15, 0);
    return buffer.toString('latin1') === 'SQLite format 3';
  } finally {
    await file.close();
  }
}

async function restoreConfig(zip: ZipReader, { config, log }: Install): Promise<boolean> {
  const text = await readText(zip, 'zovira.config.json');
  if (!text) return false;
  const fault = faultOfConfig(text);
  if (fault) {
    log(`[backup] config in snapshot is not valid JSON — skipped: ${fault}`);
    return false;
  }
  keepEarlierCopy(`${config.path}.pre-restore`);
  await copyFile(config.path, `${config.path}.pre-restore`).catch(() => {});
  replaceFile(config.path, await arrived(text, config));
  return true;
}

/**
 * A computer that gets another one's settings gets its install id as well, and notes when: an order that was given to the other
 * before, such as to erase itself, is not for this one. One that gets its own back keeps its organization's key, which a snapshot
 * may lack: an administrator may be the only one who holds it. Its phones stay as they are, too: one that was lost and revoked since
 * the backup must not get in again, and one that was paired since is still in use.
 */
async function arrived(text: string, { path, opensSealedIn }: Install['config']): Promise<string> {
  const brought = JSON.parse(text) as Config;
  const here = await readFile(path, 'utf8').then(
    (now) => JSON.parse(now) as Config,
    (): Config => ({}),
  );
  const isOwn = brought.installId === here.installId;
  if (!isOwn) return JSON.stringify({ ...brought, restoredAt: new Date().toISOString() }, null, 2);
  const { restoredAt, devices, lanSync } = here;
  const { orgSyncKey, orgSyncOrgId } = here as OrgSettings;
  const staysPaired = orgSyncKey && orgSyncOrgId === (brought as OrgSettings).orgSyncOrgId && opensSealedIn(text);
  return JSON.stringify({ ...brought, restoredAt, devices, lanSync, ...(staysPaired && { orgSyncKey }) }, null, 2);
}

function faultOfConfig(text: string): string | undefined {
  try {
    const config: unknown = JSON.parse(text);
    return config && typeof config === 'object' && !Array.isArray(config) ? undefined : 'it holds no settings';
  } catch (error) {
    return (error as Error).message;
  }
}

/**
 * A snapshot that this install's key opens brings none: its key file has the App Lock of that day, so a passphrase that
 * was changed since would be refused, and one that was set since would be gone.
 */
async function stageKey(zip: ZipReader, { config, log }: Install): Promise<'plain' | 'wrapped' | false> {
  const text = await readText(zip, 'secret.key');
  if (!text) return false;
  if (config.opensSealedIn((await readText(zip, 'zovira.config.json')) ?? '')) {
    await rm(`${config.keyPath}.restore`, { force: true });
    return false;
  }
  const [, form] = /^(plain|wrapped):v1:/.exec(text) ?? [];
  if (!form) {
    log('[backup] secret.key in snapshot has unknown format — skipped');
    return false;
  }
  try {
    replaceFile(`${config.keyPath}.restore`, text);
    return form as 'plain' | 'wrapped';
  } catch (error) {
    log(`[backup] keyfile staging failed: ${(error as Error).message}`);
    return false;
  }
}

async function readText(zip: ZipReader, name: string): Promise<string | undefined> {
  const entry = entryOf(zip, name);
  return entry && (await zip.read(entry))?.toString('utf8');
}
