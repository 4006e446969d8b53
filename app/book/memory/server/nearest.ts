import { Worker } from 'node:worker_threads';
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { memGuard } from '#core/server/perf/mem-guard.ts';
import { memoryTable } from './table.ts';

/** Everything when empty. */
export interface Scope {
  /** The passages of this account alone. */
  account?: string;
  /** Those of every account but this one. */
  otherThan?: string;
}
export interface NearQuestion {
  model: string;
  vector: number[];
  scope: Scope;
  most: number;
  /** Of the table: the thread loads the vectors again when it has moved. */
  version: number;
}
export interface Near {
  id: number;
  score: number;
}
export type NearAnswer = { found: Near[] } | { error: string };

/** The rows closest to a vector, closest first. A thread holds the vectors between two questions, and answers in order. */
export const nearest: Service<(question: Omit<NearQuestion, 'version'>) => Promise<Near[]>> = service('the search of vectors');

export function makeNearest(app: App): (question: Omit<NearQuestion, 'version'>) => Promise<Near[]> {
  let thread: { worker: Worker; waiting: PromiseWithResolvers<Near[]>[] } | undefined;
  let usedAt = 0;
  app.use(memGuard).register('memory vectors', 10 * 60_000, (idleMs) => {
    if (!thread || thread.waiting.length || app.now() - usedAt < idleMs) return;
    void thread.worker.terminate();
    thread = undefined;
  });

  function start(): NonNullable<typeof thread> {
    const worker = new Worker(new URL('./matrix-thread.ts', import.meta.url), { workerData: app.store.path });
    const waiting: PromiseWithResolvers<Near[]>[] = [];
    worker.on('message', (said: NearAnswer) =>
      'found' in said ? waiting.shift()?.resolve(said.found) : waiting.shift()?.reject(new Error(said.error)),
    );
    worker.on('error', (error: Error) => app.log(`[memory] the search stopped: ${error.message}`));
    worker.on('exit', () => {
      if (thread?.worker === worker) thread = undefined;
      for (const { reject } of waiting.splice(0)) reject(new Error('The search of your history stopped. Try it again.'));
    });
    worker.unref();
    return { worker, waiting };
  }

  return (question) => {
    usedAt = app.now();
    const { worker, waiting } = (thread ??= start());
    const answer = Promise.withResolvers<Near[]>();
    waiting.push(answer);
    worker.postMessage({ ...question, version: app.use(memoryTable).version() } satisfies NearQuestion);
    return answer.promise;
  };
}
