import type { App } from '#core/server/app.ts';
import { isClockAhead } from '#core/server/true-time.ts';
import { mailSync } from '#mail/mailbox/server/door.ts';
import type { SyncAnswer } from '#mail/mailbox/shared/sync.ts';
import { trackingFigures } from '#outreach/tracking/server/door.ts';
import { minuteMs } from '../shared/schedule.ts';

/** How old the last look into the mailboxes may be when something goes out. */
const freshMs = 5 * minuteMs;
/** A computer that wakes is back on the line within this time; a mailbox that can't be read for longer holds nothing up. */
const patienceMs = 3 * minuteMs;

/** Somebody may have answered or unsubscribed while the computer slept, and what sends wakes before the mailboxes do. By a clock that is ahead, all of it may be due too early. */
export function makeHearAnswers(app: App): () => Promise<boolean> {
  let lookedAt = 0;
  let deafSince = 0;

  /** What came while the computer slept through a look is heard by another one. */
  async function look(): Promise<SyncAnswer> {
    const { syncNow } = app.use(mailSync);
    const began = app.now();
    const answer = await syncNow(app.loadConfig());
    return app.now() - began < freshMs ? answer : syncNow(app.loadConfig());
  }

  async function readMailboxes(): Promise<boolean> {
    if (Math.abs(app.now() - lookedAt) < freshMs) return true;
    const { inbox } = await look();
    deafSince = inbox.ok ? 0 : deafSince || app.now();
    if (deafSince && Math.abs(app.now() - deafSince) < patienceMs) return false;
    lookedAt = app.now();
    return true;
  }
  return async () => {
    if ((await isClockAhead(app)) || !(await readMailboxes())) return false;
    if (app.store.count('email_track')) await app.use(trackingFigures).sync();
    return true;
  };
}
