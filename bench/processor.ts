/** The processor's time that this process has used, in microseconds. */
export function usedTime(): number {
  const { user, system } = process.cpuUsage();
  return user + system;
}

/** The same of this thread alone, in milliseconds. */
function threadTime(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}

const everyMs = 2;

/**
 * Gives the longest time, in milliseconds, that one piece of work held this thread until it is asked. What the machine
 * gave to others meanwhile does not count.
 */
export function watchHolds(): () => number {
  let longest = 0;
  let [since, used] = [performance.now(), threadTime()];
  const timer = setInterval(() => {
    const [now, usedNow] = [performance.now(), threadTime()];
    longest = Math.max(longest, Math.min(now - since - everyMs, usedNow - used));
    [since, used] = [now, usedNow];
  }, everyMs).unref();
  return () => {
    clearInterval(timer);
    return longest;
  };
}
