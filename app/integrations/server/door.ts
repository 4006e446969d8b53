import { service, type Service } from '#core/server/feature.ts';
import type { ImportEntry, ImportLog } from '../shared/import-log.ts';
import type { Progress } from '../shared/import-progress.ts';

/** How far the running import is, for the bar that the page shows meanwhile. One runs at a time. */
export interface ImportProgress {
  importStart(total: number): void;
  importTick(done: number): void;
  importEnd(): void;
  importProgress(): Progress;
}
export const importProgress: Service<ImportProgress> = service('import progress');

/** What was imported, and what became of each record. */
export interface ImportLogs {
  /** Adds an entry and drops the oldest beyond a hundred. Gives its id, or an empty text when it could not be kept; never throws. */
  _recordImportLog(entry: ImportEntry): Promise<string>;
  newest(most: number): ImportLog[];
}
export const importLog: Service<ImportLogs> = service('import history');
