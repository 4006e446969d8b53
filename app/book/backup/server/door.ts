import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import type { Config } from '#core/shared/config.ts';

export interface Written {
  meta: { madeAt: string; synced: boolean };
  bytes: number;
  /** Rows left out, by table. */
  removed: Record<string, number>;
  fname: string;
  /** Which way the copy was made. */
  how: string;
}

export interface Snapshots {
  /** Waits for a snapshot that is being written, then writes its own; with the files of the records only where they are asked for. */
  write(config: Config, outPath: string, options?: { withFiles?: boolean }): Promise<Written>;
  /** When the newest snapshot of a folder was made, in milliseconds; 0 when there is none. Those from after `now` don't count. */
  newestAt(folder: string, now?: number): Promise<number>;
  nameFor(date: Date): string;
  isRunning(): boolean;
}
export const snapshots: Service<Snapshots> = service('snapshots');

export interface ScheduledBackup {
  /** Writes the schedule's next snapshot now, however young the last one is. Throws a sentence where none may be written. */
  writeNow(): Promise<{ path: string; at: string }>;
  /** The organization keeps backups in its own storage only. */
  isBlocked(): boolean;
  /** When the last try failed, in milliseconds, and why; absent once one succeeded. */
  failed?: { at: number; why: string } | undefined;
}
export const scheduledBackup: Service<ScheduledBackup> = service('the scheduled backup');

export interface RecordFile {
  /** Its path in the backup, such as `Companies/Marsvik/Offer.pdf`. */
  name: string;
  path: string;
}
declare module '#core/server/feature.ts' {
  interface ServerFeature {
    /** Tables that hold nothing but what an organization shared: a member's snapshot has them empty. */
    syncTables?: string[];
    /** Files that belong to records and stand outside the database, for the last backup of a computer. */
    filesOfRecords?(app: App): Promise<RecordFile[]>;
    /** Folders within the data folder with small files that the user wrote: every snapshot holds them. */
    writtenIn?: string[];
    /** Folders with files that no snapshot holds: the user is told to back them up as well. */
    foldersOfFiles?(app: App): string[];
    /** Has the next look at an outside service begin anew: the cursors in the settings are ahead of a book that was put back. */
    fetchAnew?(app: App): Promise<unknown>;
  }
}
