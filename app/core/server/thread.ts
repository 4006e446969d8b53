import { parentPort, Worker, workerData, type Transferable } from 'node:worker_threads';
import { reasonOf } from './trouble.ts';

type Said<Answer> = { ok: true; answer: Answer } | { ok: false; error: string };

/** For work on a file from outside, which may have been made to take all time and memory. */
export interface ThreadLimits {
  seconds: number;
  heapMb: number;
  /** For buffers, which lie outside the heap, such as a stream that was unpacked; as much as the heap unless told otherwise. */
  buffersMb?: number;
}

/**
 * Runs a module in a worker thread, for work that would hold the server; the module calls `answerThread`. Fails with
 * the work's own message when it ran and failed, and marked so that `isNoWorker` knows it when it never ran to an end.
 */
export function inThread<Job, Answer>(module: URL, job: Job, limits?: ThreadLimits): Promise<Answer> {
  return new Promise((done, failed) => {
    const stopped = (message: string): void => failed(new Error(message, { cause: 'no worker' }));
    const worker = new Worker(module, { workerData: job, ...(limits && { resourceLimits: { maxOldGenerationSizeMb: limits.heapMb } }) });
    const giveUp = (reason: string): void => {
      failed(new Error(reason));
      void worker.terminate();
    };
    if (limits) {
      const { seconds, heapMb, buffersMb = heapMb } = limits;
      const patience = setTimeout(() => giveUp('This file takes too long to read.'), seconds * 1000).unref();
      const measure = async (): Promise<void> => {
        // One that has just ended has none.
        const used = await worker.getHeapStatistics().catch(() => null);
        if (used && used.external_memory > buffersMb * 1024 ** 2) giveUp('This file takes too much memory to read.');
      };
      const watch = setInterval(() => void measure(), 100).unref();
      worker.once('exit', () => (clearTimeout(patience), clearInterval(watch)));
    }
    worker.once('message', (said: Said<Answer>) => (said.ok ? done(said.answer) : failed(new Error(said.error))));
    worker.once('error', (error: Error) => stopped(error.message));
    worker.once('exit', (code) => stopped(`the worker stopped (${code})`));
  });
}

export function isNoWorker(error: unknown): boolean {
  return error instanceof Error && error.cause === 'no worker';
}

/** Does the thread's one job; what `transferred` names is handed over and not copied. */
export async function answerThread<Job, Answer>(
  work: (job: Job) => Answer | Promise<Answer>,
  transferred: (answer: Answer) => Transferable[] = () => [],
): Promise<void> {
  try {
    const answer = await work(workerData as Job);
    parentPort?.postMessage({ ok: true, answer } satisfies Said<Answer>, transferred(answer));
  } catch (error) {
    parentPort?.postMessage({ ok: false, error: reasonOf(error) || 'the work failed' } satisfies Said<Answer>);
  }
}
