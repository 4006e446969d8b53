import { route, type Route } from '#core/shared/route.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** The folder that snapshots are written to; one inside the data folder when absent. */
    backupDir: string;
  }
}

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
}

/** Writes a snapshot into the backup folder now. */
export const snapshotNow: Route<{ dest: 'folder' }, { ok: true; path: string; bytes: number }> = route('GET', '/api/backup/snapshot');

export const snapshotList: Route<object, { ok: true; folder: string; snapshots: SnapshotFile[] }> = route('GET', '/api/backup/snapshots');

/** Stages a snapshot of the backup folder; the next start swaps it in. */
export const restoreFile: Route<{ name: string; includeConfig?: boolean }, { ok: true } & Staged> = route('POST', '/api/backup/restore-file');
