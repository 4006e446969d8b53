import { setTimeout as sleep } from 'node:timers/promises';

const tryMs = 1500;
const pauseMs = 250;

/** Waits until the server answers, whatever it answers. Fails once the deadline has passed, or where it `isVain` to wait for that. */
export async function waitForServer(port: number, deadlineMs: number, isVain: () => boolean = () => false): Promise<void> {
  const startedAt = Date.now();
  for (;;) {
    try {
      const answer = await fetch(`http://127.0.0.1:${port}/`, { signal: AbortSignal.timeout(tryMs) });
      await answer.arrayBuffer();
      return;
    } catch {
      if (Date.now() - startedAt > deadlineMs || isVain()) throw new Error('server did not start in time');
      await sleep(pauseMs);
    }
  }
}
