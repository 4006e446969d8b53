import { service, type Service } from '#core/server/feature.ts';
import type { Progress } from '../shared/import-progress.ts';

/** How far the running import is, for the bar that the page shows meanwhile. One runs at a time. */
export interface ImportProgress {
  importStart(total: number): void;
  importTick(done: number): void;
  importEnd(): void;
  importProgress(): Progress;
}
export const importProgress: Service<ImportProgress> = service('import progress');
