import { mkdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { Config } from '#core/shared/config.ts';
import type { Store } from '#core/server/store.ts';
import { inThread, isNoWorker } from '#core/server/thread.ts';
import { writeZip, type ZipInput } from '#core/server/zip-writer.ts';
import { runCopyJob, type CopyJob, type Removed, type Shared } from './database-copy.ts';
import type { RecordFile, Snapshots, Written } from './door.ts';
import { listSnapshots, snapshotName } from './folder.ts';

const copyThread = new URL('./copy-thread.ts', import.meta.url);

export interface SnapshotParts extends Shared {
  db: Pick<Store, 'backupTo'>;
  dbPath: string;
  configPath: string;
  keyPath: string;
  /** Whether what colleagues shared belongs in this install's snapshots. */
  synced(config: Config): boolean;
  /** Takes out of the stored configuration what no snapshot may hold; credentials are sealed in it. */
  cfgStrip(stored: Record<string, unknown>, config: Config): Record<string, unknown>;
  tmpDir: string;
  useWorker: boolean;
  /** Files beside the database that each snapshot holds under their own names. */
  written?(): Promise<RecordFile[]>;
  files?(): Promise<RecordFile[]>;
}

export function makeSnapshot(parts: SnapshotParts): Snapshots {
  /** The snapshot that is being written. */
  let _bkBusy: Promise<unknown> | undefined;
  return {
    write(config, outPath, { withFiles = false } = {}) {
      const own = Promise.resolve(_bkBusy?.catch(() => {})).then(() => writeSnapshot(parts, config, outPath, withFiles));
      _bkBusy = own;
      const done = (): void => {
        if (_bkBusy === own) _bkBusy = undefined;
      };
      own.then(done, done);
      return own;
    },
    newestAt: async (folder, now = Date.now()) => (await listSnapshots(folder)).find(({ at }) => at <= now)?.at ?? 0,
    nameFor: snapshotName,
    isRunning: () => _bkBusy !== undefined,
  };
}

async function writeSnapshot(parts: SnapshotParts, config: Config, outPath: string, withFiles: boolean): Promise<Written> {
  const copy = join(parts.tmpDir, 'snapshot-copy.db');
  const partial = `${outPath}.partial`;
  await Promise.all([dirname(outPath), parts.tmpDir].map((folder) => mkdir(folder, { recursive: true, mode: 0o700 })));
  try {
    await rm(copy, { force: true });
    const how = await copyDatabase(parts, copy);
    const synced = parts.synced(config);
    const removed = synced
      ? {}
      : await scrub({ op: 'scrub', file: copy, syncTables: parts.syncTables, ownRows: parts.ownRows }, parts.useWorker);
    const files = withFiles ? ((await parts.files?.()) ?? []) : [];
    const bytes = await writeZip(partial, [
      { name: 'zovira.db', file: copy },
      ...(await storedFile(parts.configPath, 'zovira.config.json', (text) =>
        JSON.stringify(parts.cfgStrip(JSON.parse(text), config), null, 2),
      )),
      ...(await storedFile(parts.keyPath, 'secret.key')),
      ...((await parts.written?.()) ?? []).map(({ name, path }) => ({ name, file: path })),
      ...files.map(({ name, path }) => ({ name: `files/${name}`, file: path })),
    ]);
    await rename(partial, outPath);
    return { meta: { madeAt: new Date().toISOString(), synced }, bytes, removed, fname: basename(outPath), how };
  } finally {
    await Promise.all([copy, `${copy}-journal`, partial].map((path) => rm(path, { force: true })));
  }
}

async function copyDatabase(parts: SnapshotParts, dest: string): Promise<string> {
  if (parts.useWorker) {
    try {
      await inThread<CopyJob, Removed>(copyThread, { op: 'copy', src: parts.dbPath, dest });
      return 'copied in a worker thread';
    } catch (error) {
      if (!isNoWorker(error)) throw error;
      await rm(dest, { force: true });
    }
  }
  await parts.db.backupTo(dest);
  return 'copied by online backup';
}

async function scrub(job: CopyJob, useWorker: boolean): Promise<Removed> {
  if (!useWorker) return runCopyJob(job);
  return inThread<CopyJob, Removed>(copyThread, job).catch((error: unknown) => {
    if (!isNoWorker(error)) throw error;
    return runCopyJob(job);
  });
}

/** A file of the install as an entry; one that was never written has none. */
async function storedFile(path: string, name: string, change = (text: string): string => text): Promise<ZipInput[]> {
  const text = await readFile(path, 'utf8').catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error;
  });
  return text === undefined ? [] : [{ name, data: Buffer.from(change(text)) }];
}
