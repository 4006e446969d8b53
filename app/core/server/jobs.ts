import { AsyncLocalStorage } from 'node:async_hooks';
import type { App } from './app.ts';
import { behindTheScenes, pause } from './pause.ts';

const hurriedMs = 60_000;

/** The server's repeated and later work. */
export interface Jobs extends Pick<App, 'every' | 'after'> {
  /** Runs `work` now, under the same rules; resolves when it ended, however it ended. */
  run(name: string, work: () => unknown): Promise<void>;
  /** Runs at once what is due within a minute anyway. */
  hurry(): void;
  /** Starts nothing more; resolves when what is under way has ended. */
  stop(): Promise<void>;
  /** The same until `goOn`. A job that asks for it doesn't wait for itself. */
  hold(): Promise<void>;
  goOn(): void;
}

export function makeJobs(log: App['log']): Jobs {
  const timers = new Set<NodeJS.Timeout>();
  const running = new Map<object, Promise<void>>();
  const asker = new AsyncLocalStorage<object>();
  const frequent: (() => void)[] = [];
  let stopped = false;
  /** What came due while all was held. */
  let late: (() => void)[] | undefined;

  async function guarded(name: string, work: () => unknown): Promise<void> {
    try {
      // Many jobs begin in the same turn, each with a step of its own.
      const due = pause();
      if (due) await due;
      if (!stopped) await work();
    } catch (error) {
      if (!stopped) log(`[jobs] ${name} failed: ${error instanceof Error ? error.message : error}`);
    }
  }
  function run(name: string, work: () => unknown): Promise<void> {
    const job = {};
    const done = asker.run(job, () => behindTheScenes(() => guarded(name, work))).finally(() => running.delete(job));
    running.set(job, done);
    return done;
  }
  return {
    run,
    every(name, ms, work) {
      let since = 0;
      let told = false;
      const tick = async (): Promise<void> => {
        if (late) return;
        if (since) {
          if (!told)
            log(`[jobs] ${name} is still at work after ${Math.round((performance.now() - since) / 1000)} s; the next run waits for it`);
          told = true;
          return;
        }
        [since, told] = [performance.now(), false];
        await run(name, work);
        since = 0;
      };
      if (stopped) return;
      timers.add(setInterval(tick, ms).unref());
      if (ms <= hurriedMs) frequent.push(() => void (since || tick()));
    },
    hurry() {
      if (!stopped) for (const begin of frequent) begin();
    },
    after(name, ms, work) {
      if (stopped) return;
      const timer = setTimeout(() => {
        timers.delete(timer);
        const start = (): void => void run(name, work);
        if (late) late.push(start);
        else start();
      }, ms).unref();
      timers.add(timer);
    },
    async stop() {
      stopped = true;
      for (const timer of timers) clearTimeout(timer);
      await Promise.all(running.values());
    },
    async hold() {
      late ??= [];
      const own = asker.getStore();
      await Promise.all([...running].map(([job, done]) => job !== own && done));
    },
    goOn() {
      const due = late ?? [];
      late = undefined;
      for (const start of due) start();
    },
  };
}

/** Waits for `work`, but no longer than `ms`. */
export async function within(ms: number, work: Promise<unknown>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  await Promise.race([work, new Promise((late) => (timer = setTimeout(late, ms)))]);
  clearTimeout(timer);
}
