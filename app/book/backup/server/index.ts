import { randomUUID } from 'node:crypto';
import { createWriteStream, existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import { restoreFile, restorePending, restoreUpload, snapshotList, snapshotNow, type Staged } from '../shared/routes.ts';
import { scheduledBackup, snapshots } from './door.ts';
import { backupFolder, isSnapshotName, listSnapshots } from './folder.ts';
import { _stageSnapshotRestore } from './restore.ts';
import { writtenFiles } from './written-files.ts';
import { _maybeAutoBackup, scheduleRoutes, writeScheduled } from './schedule.ts';
import { _bkSyncedInBackup, localBlocked, onlyInOwnStorage, withoutOrgKey } from './shared-data.ts';
import { makeSnapshot } from './snapshot.ts';

/** Whether the database was gone at the start while snapshots of it are there; those that are made since tell nothing. */
const missingBook: Service<Promise<boolean>> = service('a book that is missing');

/** A snapshot that is due is written within this time, also on a computer that is only on for an hour. */
const lookEveryMs = 5 * 60_000;

export const backup: ServerFeature = {
  services: [
    provide(snapshots, (app) => {
      const { store, config, gather } = app;
      return makeSnapshot({
        db: store,
        dbPath: store.path,
        configPath: config.path,
        keyPath: config.keyPath,
        synced: (now) => _bkSyncedInBackup(now).effective,
        syncTables: gather('syncTables').flat(),
        ownRows: gather('rowsByRecord').flatMap((tables) => Object.entries(tables).map(([table, idOf]) => [table, idOf('*', 'company')])),
        cfgStrip: withoutOrgKey,
        tmpDir: store.folder,
        useWorker: true,
        written: () => writtenFiles(app),
        files: async () => (await Promise.all(gather('filesOfRecords').map((of) => of(app)))).flat(),
      });
    }),
    provide(missingBook, async (app) => app.store.isNew && (await listSnapshots(backupFolder(app))).length > 0),
    provide(scheduledBackup, (app) => ({ writeNow: () => writeScheduled(app), isBlocked: () => localBlocked(app.loadConfig()) })),
  ],
  routes: [
    answer(snapshotNow, { dest: z.literal('folder') }, async (_, app) => {
      if (localBlocked(app.loadConfig())) return { ok: false, error: onlyInOwnStorage };
      const writer = app.use(snapshots);
      const path = join(backupFolder(app), writer.nameFor(new Date(app.now())));
      const { bytes } = await writer.write(app.loadConfig(), path);
      app.use(scheduledBackup).failed = undefined;
      await app.saveConfig({ backupLastAt: new Date(app.now()).toISOString(), backupLastPath: path });
      app.broadcast({ type: 'backup_tried' });
      return { ok: true, path, bytes };
    }),
    answer(snapshotList, {}, async (_, app) => {
      const folder = backupFolder(app);
      return { ok: true, folder, snapshots: await listSnapshots(folder) };
    }),
    answer(restoreFile, { name: z.string(), includeConfig: z.boolean().optional() }, async ({ name, includeConfig }, app) => {
      const folder = backupFolder(app);
      const known = isSnapshotName(name) && (await listSnapshots(folder)).some((snapshot) => snapshot.name === name);
      if (!known) return { ok: false, error: 'That backup is not in the backup folder.' };
      return stage(app, join(folder, name), includeConfig);
    }),
    answer(
      restoreUpload,
      { includeConfig: z.stringbool() },
      async ({ includeConfig }, app, { req }) => {
        const path = join(app.store.folder, `snapshot-upload-${randomUUID()}.zip`);
        try {
          await pipeline(req, createWriteStream(path, { mode: 0o600 }));
          return await stage(app, path, includeConfig);
        } finally {
          await rm(path, { force: true });
        }
      },
      { rawBody: true },
    ),
    answer(restorePending, {}, async (_, app) => ({
      ok: true,
      staged: existsSync(`${app.store.path}.restore`),
      missing: await app.use(missingBook),
    })),
    ...scheduleRoutes,
  ],
  async erase(app) {
    const folder = backupFolder(app);
    const kept = await listSnapshots(folder);
    for (const { name } of kept) await rm(join(folder, name), { force: true });
    return kept.length;
  },
  start(app) {
    void app.use(missingBook);
    app.after('what a backup that was cut off left', 0, () => clearCutOff(app.store.folder));
    app.after('what came since a backup that was put back', 0, () => fetchAnew(app));
    app.every('the automatic backup', lookEveryMs, () => _maybeAutoBackup(app));
  },
};

/** Each is as large as the whole book, and the server ended before it could remove it. */
async function clearCutOff(folder: string): Promise<void> {
  const left = (await readdir(folder)).filter((name) => /^(?:snapshot-(?:upload-|copy\.db)|zovira\.db\.restore\.partial)/.test(name));
  for (const name of left) await rm(join(folder, name), { force: true });
}

/** Once after each restore. The settings may be those of today, and this computer fetched until it was restarted. */
async function fetchAnew(app: App): Promise<void> {
  const { restoredAt } = app.store;
  if (restoredAt === (app.loadConfig().cursorsOf ?? 0)) return;
  for (const forget of app.gather('fetchAnew')) await forget(app);
  await app.saveConfig({ cursorsOf: restoredAt });
}

async function stage(app: App, path: string, includeConfig?: boolean): Promise<({ ok: true } & Staged) | Refused> {
  try {
    const staged = await _stageSnapshotRestore(app, path, includeConfig);
    app.broadcast({ type: 'restore_staged' });
    return { ok: true, ...staged };
  } catch (error) {
    return { ok: false, error: reasonOf(error) };
  }
}
