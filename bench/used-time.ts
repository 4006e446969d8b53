/** The processor's time that this process has used, in microseconds. */
export function usedTime(): number {
  const { user, system } = process.cpuUsage();
  return user + system;
}
