declare const process: { cpuUsage(): { user: number; system: number } };

/** Milliseconds that this process has worked. Unlike a clock, it stands still while a busy machine keeps a test waiting. */
export function workedMs(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}
