import { join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { restoreFile, snapshotList, snapshotNow } from '../shared/routes.ts';
import { snapshots } from './door.ts';
import { isSnapshotName, listSnapshots } from './folder.ts';
import { _stageSnapshotRestore } from './restore.ts';
import { makeSnapshot } from './snapshot.ts';

export const backup: ServerFeature = {
  services: [
    provide(snapshots, ({ store, config }) =>
      makeSnapshot({
        db: store,
        dbPath: store.path,
        configPath: config.path,
        keyPath: config.keyPath,
        synced: () => true,
        syncTables: [],
        cfgStrip: (stored) => stored,
        tmpDir: store.folder,
        useWorker: true,
      }),
    ),
  ],
  routes: [
    answer(snapshotNow, { dest: z.literal('folder') }, async (_, app) => {
      const writer = app.use(snapshots);
      const path = join(backupFolder(app), writer.nameFor(new Date(app.now())));
      const { bytes } = await writer.write(app.loadConfig(), path);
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
      try {
        return { ok: true, ...(await _stageSnapshotRestore(app, join(folder, name), includeConfig)) };
      } catch (error) {
        return { ok: false, error: (error as Error).message };
      }
    }),
  ],
};

function backupFolder(app: App): string {
  return app.loadConfig().backupDir || join(app.dataDir, 'out', 'backups');
}
