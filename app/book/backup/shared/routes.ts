import type { Config } from '#core/shared/config.ts';
import { route, type Route } from '#core/shared/route.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The folder that snapshots are written to; one inside the data folder when absent. */
    backupDir: string;
    /** No snapshot is written by itself when absent. */
    backupSchedule: BackupSchedule;
    /** The days between two snapshots where the schedule is `everyN`; 3 when absent. */
    backupEveryDays: number;
    /** How many snapshots the folder keeps; 10 when absent. */
    backupKeep: number;
    /** The last snapshot that was written by itself: when, and where. */
    backupLastAt: string;
    backupLastPath: string;
    /** When the book was put back whose fetches the settings' cursors tell of; absent for one that never was. */
    cursorsOf: number;
    /** A member's choice to keep the organization's shared data in their snapshots. */
    backupIncludeSynced: boolean;
  }
}
export type BackupSchedule = 'off' | 'daily' | 'weekly' | 'everyN';
export type BackupSettings = Required<
  Pick<Config, 'backupSchedule' | 'backupEveryDays' | 'backupKeep' | 'backupLastAt' | 'backupLastPath' | 'backupDir'>
> & {
  /** Folders with files that are in no snapshot. */
  besides: string[];
  /** Why the last try of the schedule failed; empty when it didn't. */
  trouble: string;
  /** Why no snapshot is written here at all; empty while they may be. */
  blocked: string;
  synced: SyncedInBackup;
};

/** What a user is told of the folders that no snapshot holds. */
export function filesLeftOut(folders: readonly string[]): string {
  return `Files are not in it: back up ${new Intl.ListFormat('en').format(folders)} too.`;
}

export interface SyncedInBackup {
  /** This install belongs to an organization, and is its hub. */
  paired: boolean;
  hub: boolean;
  /** The organization's rule for its members. */
  policy: 'include' | 'exclude';
  chosen: boolean;
  /** Snapshots carry the shared data. */
  effective: boolean;
}
export const includeSynced: Route<{ include: boolean }, { ok: true } & BackupSettings> = route('POST', '/api/backup/include-synced');

export const backupSettings: Route<object, { ok: true } & BackupSettings> = route('GET', '/api/backup/settings');
/** What was changed of them. */
export interface BackupChange {
  schedule?: BackupSchedule | undefined;
  everyDays?: number | undefined;
  keep?: number | undefined;
}
export const saveBackupSettings: Route<BackupChange, { ok: true } & BackupSettings> = route('POST', '/api/backup/settings');

export interface SnapshotFile {
  name: string;
  /** When it was made, in milliseconds. */
  at: number;
  bytes: number;
}

export interface Staged {
  staged: true;
  requiresRestart: true;
  dbBytes: number;
  configRestored: boolean;
  keyStaged: boolean;
  /** The next start asks for the App Lock passphrase that the snapshot was made under. */
  asksPassphrase: boolean;
}

/** Writes a snapshot into the backup folder now. */
export const snapshotNow: Route<{ dest: 'folder' }, { ok: true; path: string; bytes: number }> = route('GET', '/api/backup/snapshot');

export const snapshotList: Route<object, { ok: true; folder: string; snapshots: SnapshotFile[] }> = route('GET', '/api/backup/snapshots');

/** Stages a snapshot of the backup folder; the next start swaps it in. */
export const restoreFile: Route<{ name: string; includeConfig?: boolean }, { ok: true } & Staged> = route(
  'POST',
  '/api/backup/restore-file',
);

/** The same for a snapshot from elsewhere, which is the request's body. */
export const restoreUpload: Route<{ includeConfig: boolean }, { ok: true } & Staged> = route('POST', '/api/backup/restore');

/** Whether a snapshot waits for the next start, and whether the server began an empty book where there were snapshots of one. */
export const restorePending: Route<object, { ok: true; staged: boolean; missing: boolean }> = route('GET', '/api/backup/restore-pending');

declare module '#core/shared/events.ts' {
  interface ServerEvents {
    restore_staged: object;
    /** The schedule has written a snapshot, or failed to. */
    backup_tried: object;
  }
}
