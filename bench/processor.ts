import { existsSync, readFileSync } from 'node:fs';

/** The processor's time that this process has used, in microseconds. */
export function usedTime(): number {
  const { user, system } = process.cpuUsage();
  return user + system;
}

/** How long this thread stood ready while the machine ran others, in milliseconds. Only Linux tells. */
function waitedTime(): number {
  const file = '/proc/thread-self/schedstat';
  return existsSync(file) ? Number(readFileSync(file, 'utf8').split(' ')[1]) / 1e6 : 0;
}

const everyMs = 2;

/** One piece of work that held the thread: for so many milliseconds, and from when until when, as `performance.now` tells it. */
export interface Hold {
  ms: number;
  from: number;
  until: number;
}

/**
 * Gives the longest time, in milliseconds, that one piece of work held this thread until it is asked. Waiting for the
 * disk or another thread counts, waiting for a processor that the machine gave to others does not.
 */
export function watchHolds(): () => number {
  const longest = watchLongest();
  return () => longest().ms;
}

export function watchLongest(): () => Hold {
  let longest: Hold = { ms: 0, from: 0, until: 0 };
  let [since, waited] = [performance.now(), waitedTime()];
  const timer = setInterval(() => {
    const [now, waitedNow] = [performance.now(), waitedTime()];
    const ms = now - since - everyMs - (waitedNow - waited);
    if (ms > longest.ms) longest = { ms, from: since, until: now };
    [since, waited] = [now, waitedNow];
  }, everyMs).unref();
  return () => {
    clearInterval(timer);
    return longest;
  };
}
