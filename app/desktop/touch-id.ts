/** Opens the App Lock with a finger: the passphrase lies sealed by the system, and leaves the shell only for the server. */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { unlock } from '#frame/security/shared/lock.ts';
import type { Fingerprints } from './platform.ts';

interface Outcome {
  ok: boolean;
  cancelled?: boolean;
  error?: string;
}
export interface TouchId {
  status(): { enrolled: boolean };
  enroll(passphrase: string): Promise<Outcome>;
  unlock(): Promise<Outcome>;
}

export function makeTouchId(fingers: Fingerprints, dataDir: string, { port, key }: { port: number; key: string }): TouchId {
  const file = join(dataDir, 'touch-id.sealed');

  async function tryOn(passphrase: string): Promise<Outcome & { isWrong?: boolean }> {
    try {
      const answer = await fetch(`http://127.0.0.1:${port}${unlock.path}`, {
        method: 'POST',
        headers: { 'x-zv-key': key },
        body: JSON.stringify({ passphrase }),
      });
      return { ...((await answer.json()) as Outcome), isWrong: answer.ok };
    } catch {
      return { ok: false, error: 'zovira does not answer right now.' };
    }
  }

  async function open(): Promise<Outcome> {
    if (!existsSync(file)) return { ok: false, error: 'Touch ID is not set up for zovira.' };
    if (!(await fingers.prompt('unlock zovira'))) return { ok: false, cancelled: true };
    const { ok, error, isWrong } = await tryOn(fingers.open(readFileSync(file)));
    if (ok || !isWrong) return { ok, error };
    rmSync(file);
    return { ok, error: 'The passphrase has changed. Type it, then set up Touch ID again.' };
  }
  let opening: Promise<Outcome> | undefined;

  return {
    status: () => ({ enrolled: existsSync(file) }),
    async enroll(passphrase) {
      const { ok, error } = await tryOn(passphrase);
      if (ok) writeFileSync(file, fingers.seal(passphrase), { mode: 0o600 });
      return { ok, error };
    },
    // Every open window asks at once, and the user has one finger to give.
    unlock: () => (opening ??= open().finally(() => (opening = undefined))),
  };
}
