import { fetchLate } from '#core/page/ask.ts';
import { _zvBootErrors } from '#core/page/boot-step.ts';
import { usageHeartbeat } from '../shared/heartbeat.ts';

const everyMs = 1_800_000;
const mostErrors = 8;
export let _usageHbTimer: ReturnType<typeof setInterval> | undefined;

async function beat(): Promise<void> {
  try {
    const { method, path } = usageHeartbeat;
    const body = JSON.stringify({ bootErrors: _zvBootErrors.slice(0, mostErrors) });
    const response = await fetchLate(path, { method, body, headers: { 'content-type': 'application/json' } });
    const answer = (await response.json().catch(() => undefined)) as { ok?: boolean; partial?: boolean; error?: string } | undefined;
    if (answer?.partial) console.warn(`[usage] heartbeat sent a PARTIAL report — ${answer.error || 'usage could not be computed'}`);
    else if (answer?.ok !== true) console.warn('[usage] heartbeat did not complete');
  } catch (error) {
    console.warn(`[usage] heartbeat failed: ${(error as Error).message}`);
  }
}

/** Tells the server that this window is open: now, and every half hour. */
export function _usageHeartbeatStart(): void {
  void beat();
  clearInterval(_usageHbTimer);
  _usageHbTimer = setInterval(() => void beat(), everyMs);
}
