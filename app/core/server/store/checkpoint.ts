import { Worker } from 'node:worker_threads';

/** The write-ahead log's pages at which SQLite itself moves them into the database, while a write waits: 64 MB. */
export const mostPages = 16_000;
const everyWrites = 500;

export interface Checkpointer {
  /** Counts a write. */
  wrote(): void;
  stop(): void;
}

/** Moves the log's pages long before that, on a thread of its own, so that no write has to wait for the disk. */
export function makeCheckpointer(path: string): Checkpointer {
  let writes = 0;
  let thread: Worker | undefined;
  return {
    wrote() {
      writes += 1;
      if (writes % everyWrites) return;
      if (!thread) {
        thread = new Worker(new URL('./checkpoint-thread.ts', import.meta.url), { workerData: path });
        // Without the thread the log only grows longer.
        thread.on('error', () => {}).unref();
      }
      thread.postMessage('checkpoint');
    },
    stop: () => void thread?.terminate(),
  };
}
