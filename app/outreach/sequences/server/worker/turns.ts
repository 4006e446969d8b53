import type { App } from '#core/server/app.ts';
import { transport } from '#team/sharing/server/door.ts';
import { minuteMs } from '../../shared/schedule.ts';
import type { ScheduledEmail } from '../../shared/scheduled-email.ts';

/** For so long a service is not asked again that gave no answer: no mail waits for it. */
const silentMs = 10 * minuteMs;
const patienceMs = 5000;

/**
 * Whether this computer is to send a row. Another one may run a copy of this install, with the same row in its queue: the
 * sharing service gives each to the first who asks, and knows them again by the row's `turn`.
 */
export function makeSendTurns(app: App): (row: ScheduledEmail, turn: string) => Promise<boolean> {
  let silentAt = -Infinity;
  return async ({ id }, turn) => {
    if (Math.abs(app.now() - silentAt) < silentMs) return true;
    const asked = app
      .use(transport)
      .ask<{ isYours?: boolean }>('Make sure that no other computer sends the same mail', 'takeSendTurn', { mail: id, turn });
    const late = new Promise<never>((_, fail) => setTimeout(fail, patienceMs).unref());
    return Promise.race([asked, late]).then(
      (answer: { isYours?: boolean } | null) => answer?.isYours !== false,
      () => {
        silentAt = app.now();
        return true;
      },
    );
  };
}
