import { join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Config } from '#core/shared/config.ts';
import { backupSettings, includeSynced, saveBackupSettings, type BackupSettings } from '../shared/routes.ts';
import { scheduledBackup, snapshots } from './door.ts';
import { _pruneSnapshots, backupFolder } from './folder.ts';
import { _bkSyncedInBackup, localBlocked, onlyInOwnStorage } from './shared-data.ts';

const day = 24 * 60 * 60_000;

/** On a full disk, say, a large database is not copied in vain at every look. */
const restAfterFailureMs = 60 * 60_000;

/** The time between two snapshots; 0 when none is wanted. */
function intervalOf({ backupSchedule, backupEveryDays }: Config): number {
  return { off: 0, daily: day, weekly: 7 * day, everyN: (backupEveryDays || 3) * day }[backupSchedule ?? 'off'] ?? 0;
}

/** When this computer last made a snapshot, as the settings note it. Those that came from another computer tell of that one's. */
function notedAt({ backupLastAt = '', restoredAt = '' }: Config): string {
  return backupLastAt > restoredAt ? backupLastAt : '';
}

/** Writes a snapshot when one is due, and lets the oldest go. The folder tells when the last was made, whatever the settings say. */
export async function _maybeAutoBackup(app: App): Promise<void> {
  const writer = app.use(snapshots);
  const config = app.loadConfig();
  const interval = intervalOf(config);
  if (!interval || localBlocked(config) || writer.isRunning()) return;
  const folder = backupFolder(app);
  const now = app.now();
  const { failed } = app.use(scheduledBackup);
  if (failed && Math.abs(now - failed.at) < restAfterFailureMs) return;
  const noted = Date.parse(notedAt(config)) || 0;
  // A time to come is from a clock that was ahead: nobody waits until it is reached.
  const last = Math.max(noted <= now ? noted : 0, await writer.newestAt(folder, now));
  if ((last && now - last < interval) || writer.isRunning()) return;
  try {
    await writeScheduled(app);
  } catch (error) {
    const why = reasonOf(error);
    app.use(scheduledBackup).failed = { at: now, why };
    app.log(`[backup] auto snapshot failed: ${why}`);
  }
  app.broadcast({ type: 'backup_tried' });
}

/** Writes a snapshot of the schedule, whether one is due or not, and lets the oldest go. */
export async function writeScheduled(app: App): Promise<{ path: string; at: string }> {
  const config = app.loadConfig();
  if (localBlocked(config)) throw new Refusal(onlyInOwnStorage);
  const writer = app.use(snapshots);
  const path = join(backupFolder(app), writer.nameFor(new Date(app.now())));
  const { bytes, how } = await writer.write(config, path);
  app.use(scheduledBackup).failed = undefined;
  await _pruneSnapshots(backupFolder(app), config.backupKeep, app.now());
  const at = new Date(app.now()).toISOString();
  await app.saveConfig({ backupLastAt: at, backupLastPath: path });
  app.log(`[backup] auto snapshot written: ${path} (${bytes} bytes, ${how})`);
  return { path, at };
}

function settingsOf(app: App): { ok: true } & BackupSettings {
  const config = app.loadConfig();
  const { backupSchedule = 'off', backupEveryDays = 3, backupKeep = 10, backupLastPath = '' } = config;
  const backupLastAt = notedAt(config);
  return {
    ok: true,
    backupSchedule,
    backupEveryDays,
    backupKeep,
    backupLastAt,
    backupLastPath: backupLastAt && backupLastPath,
    backupDir: backupFolder(app),
    besides: app.gather('foldersOfFiles').flatMap((foldersOf) => foldersOf(app)),
    trouble: app.use(scheduledBackup).failed?.why ?? '',
    blocked: localBlocked(config) ? onlyInOwnStorage : '',
    synced: _bkSyncedInBackup(config),
  };
}

const schedule = z.enum(['off', 'daily', 'weekly', 'everyN']);

const daysBetween = 'There can be 1 to 365 days between two backups.';
const sentSettings = {
  schedule: schedule.optional(),
  everyDays: z.int(daysBetween).min(1, daysBetween).max(365, daysBetween).optional(),
  keep: z.int().min(1).max(1000).optional(),
};

export const scheduleRoutes: Answered[] = [
  answer(backupSettings, {}, (_, app) => settingsOf(app)),
  answer(includeSynced, { include: z.boolean() }, async ({ include }, app) => {
    await app.saveConfig({ backupIncludeSynced: include });
    return settingsOf(app);
  }),
  answer(saveBackupSettings, sentSettings, async ({ schedule, everyDays, keep }, app) => {
    await app.saveConfig({
      ...(schedule && { backupSchedule: schedule }),
      ...(everyDays && { backupEveryDays: everyDays }),
      ...(keep && { backupKeep: keep }),
    });
    app.use(scheduledBackup).failed = undefined;
    app.after('the automatic backup', 1000, () => _maybeAutoBackup(app));
    return settingsOf(app);
  }),
];
