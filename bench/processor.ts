/** The processor's time that this process has used, in microseconds. */
export function usedTime(): number {
  const { user, system } = process.cpuUsage();
  return user + system;
}

const everyMs = 5;

/**
 * Tells the longest time, in milliseconds, that one piece of work has held this process since the watch began. What the
 * machine gave to others meanwhile does not count.
 */
export function watchHolds(): () => number {
  let longest = 0;
  let [since, used] = [performance.now(), usedTime()];
  setInterval(() => {
    const [now, usedNow] = [performance.now(), usedTime()];
    longest = Math.max(longest, Math.min(now - since - everyMs, (usedNow - used) / 1000));
    [since, used] = [now, usedNow];
  }, everyMs).unref();
  return () => longest;
}
