import type { App } from '#core/server/app.ts';
import type { RecentWrites } from '../door.ts';

const keptMs = 30_000;
const pruneAbove = 500;

export function makeRecentWrites({ now }: Pick<App, 'now'>): RecentWrites {
  const _gmailRecentWrite = new Map<string, { doneAt?: number }>();
  /** What its mailbox has not heard of yet stays, however long the line is gone. */
  function prune(): void {
    if (_gmailRecentWrite.size <= pruneAbove) return;
    for (const [id, { doneAt = Infinity }] of _gmailRecentWrite) if (now() - doneAt > keptMs) _gmailRecentWrite.delete(id);
  }
  return {
    queued(id) {
      _gmailRecentWrite.set(id, {});
      prune();
    },
    done(id) {
      const written = _gmailRecentWrite.get(id);
      if (written) written.doneAt ??= now();
    },
    outranks(id, readAt) {
      const written = _gmailRecentWrite.get(id);
      return written !== undefined && (written.doneAt ?? Infinity) >= readAt;
    },
  };
}
