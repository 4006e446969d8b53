import type { Progress } from '../shared/import-progress.ts';
import type { ImportProgress } from './door.ts';

/** An import that went silent looks finished. */
const silentMs = 30_000;

export function makeImportProgress(): ImportProgress {
  let running: Omit<Progress & { running: true }, 'running'> | undefined;
  return {
    importStart(total) {
      const now = Date.now();
      running = { total: Number.isFinite(total) ? total : 0, done: 0, startedAt: now, at: now };
    },
    importTick(done) {
      if (running) running = { ...running, done, at: Date.now() };
    },
    importEnd() {
      running = undefined;
    },
    importProgress: () => (running && Date.now() - running.at < silentMs ? { running: true, ...running } : { running: false }),
  };
}
