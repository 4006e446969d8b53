import { Worker } from 'node:worker_threads';
import { within } from '../jobs.ts';
import { holdSteps } from '../pause.ts';

/** The write-ahead log's pages at which SQLite itself moves them into the database, while a write waits: 400 MB. */
export const mostPages = 100_000;
const everyWrites = 500;
/** From this length on, in pages, the log has to begin anew. */
const longLog = 4000;
/** What the log's file keeps, in bytes, once it has begun anew: otherwise one large import would fill the disk until the app ends. */
export const mostKept: number = longLog * 4096;
const patienceMs = 100;

export interface Checkpointer {
  /** Counts a write. */
  wrote(): void;
  stop(): void;
}

/** Moves the log's pages long before that, on a thread of its own, so that no write has to wait for the disk. */
export function makeCheckpointer(path: string): Checkpointer {
  let writes = 0;
  let thread: Worker | undefined;
  let isAtWork = false;

  function startThread(): Worker {
    // Without the thread the log only grows longer.
    const started = new Worker(new URL('./checkpoint-thread.ts', import.meta.url), { workerData: path }).on('error', () => {});
    started.unref();
    return started;
  }
  /** Gives the length that the log has come to. */
  function movePages(): Promise<number> {
    const running = (thread ??= startThread());
    return new Promise((moved) => {
      running.once('message', moved);
      running.postMessage('move');
    });
  }
  async function checkpoint(): Promise<void> {
    isAtWork = true;
    if ((await movePages()) > longLog) {
      await movePages();
      // The log begins anew only once all of it is moved, which never happens while a long job goes on writing.
      await holdSteps(within(patienceMs, movePages()));
    }
    isAtWork = false;
  }
  return {
    wrote() {
      writes += 1;
      if (writes % everyWrites === 0 && !isAtWork) void checkpoint();
    },
    // A thread that is ended from outside while it loads SQLite takes the whole process with it.
    stop: () => thread?.postMessage('end'),
  };
}
