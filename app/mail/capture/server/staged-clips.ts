import { randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import type { ClippedText } from '../shared/capture.ts';

const lifeMs = 10 * 60_000;
const mostClips = 20;
/** How long an open window gets to take a clip before the browser is told to open one. */
const patienceMs = 1200;

interface Waiting {
  clip: ClippedText;
  until: number;
  taken(): void;
}
export interface StagedClips {
  /** Tells the windows of a clip, and whether one of them took it at once. */
  stage(clip: ClippedText): Promise<{ token: string; taken: boolean }>;
  /** Gives a clip once. */
  take(token: string): ClippedText | null;
}

export function makeStagedClips({ now, broadcast }: App): StagedClips {
  const waiting = new Map<string, Waiting>();
  function dropOld(): void {
    for (const [token, { until }] of waiting) if (until < now() || waiting.size > mostClips) waiting.delete(token);
  }
  return {
    async stage(clip) {
      const token = randomBytes(18).toString('base64url');
      const taken = new Promise<boolean>((done) => {
        waiting.set(token, { clip, until: now() + lifeMs, taken: () => done(true) });
        setTimeout(() => done(false), patienceMs).unref();
      });
      dropOld();
      broadcast({ type: 'clip', token });
      return { token, taken: await taken };
    },
    take(token) {
      dropOld();
      const found = waiting.get(token);
      waiting.delete(token);
      found?.taken();
      return found?.clip ?? null;
    },
  };
}
