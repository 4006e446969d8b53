import type { Child } from './platform.ts';

/** A busy server finishes what it writes in this time, or is made to end. */
const patienceMs = 4000;

/** Asks a process to end, and ends it when it doesn't. Done once it is gone. */
export function stopHard(child: Child, patience: number = patienceMs): Promise<void> {
  const { pid } = child;
  const kill = (): void => {
    try {
      if (pid !== undefined) process.kill(pid, 'SIGKILL');
    } catch {
      // It has just ended by itself.
    }
  };
  return new Promise((gone) => {
    const force = setTimeout(kill, patience);
    // The shell itself may end sooner, by an error or a signal of its own.
    process.once('exit', kill);
    child.events.once('exit', () => {
      clearTimeout(force);
      process.off('exit', kill);
      gone();
    });
    child.ask();
  });
}
