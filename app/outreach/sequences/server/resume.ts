import type { App } from '#core/server/app.ts';
import { _anchorSpreadMs, applySendSchedule, dayMs } from '../shared/schedule.ts';
import type { ScheduledEmail } from '../shared/scheduled-email.ts';

/** What puts held mails back in the queue, one after another: of one person's overdue steps the first goes now, each further one a day later. */
export function resuming(app: App): (row: ScheduledEmail) => Partial<ScheduledEmail> {
  const resumedAt = new Map<string, number>();
  function timeOf({ contactId = '', sequenceId }: ScheduledEmail): string {
    const key = `${contactId} ${sequenceId}`;
    const before = resumedAt.get(key);
    const at = before ? Date.parse(applySendSchedule(before, dayMs, app.loadConfig().sendSchedule)) : app.now();
    resumedAt.set(key, at);
    return new Date(at + _anchorSpreadMs(contactId)).toISOString();
  }
  return (row) => ({
    status: 'pending',
    pausedAt: undefined,
    pauseReason: undefined,
    ...(!(Date.parse(row.dueAt ?? '') > app.now()) && { dueAt: timeOf(row) }),
  });
}
