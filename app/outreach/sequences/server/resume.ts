import type { App } from '#core/server/app.ts';
import { _anchorSpreadMs, applySendSchedule, dayMs } from '../shared/schedule.ts';
import type { ScheduledEmail } from '../shared/scheduled-email.ts';
import { distance } from './door.ts';
import { pastWeekend } from './weekends.ts';

/**
 * What puts held mails back in the queue, one after another and the earliest first: an overdue step goes now, or after a weekend that
 * the user keeps free, and what waits behind it for the same person, held or not, keeps its distance. Of those that were due on one
 * day, each further one goes a day later.
 */
export function resuming(app: App): (row: ScheduledEmail) => Promise<Partial<ScheduledEmail>> {
  const resumedAt = new Map<string, number>();
  function timeOf(row: ScheduledEmail): number {
    const { contactId = '', sequenceId } = row;
    const key = `${contactId} ${sequenceId}`;
    const before = resumedAt.get(key);
    const at = before ? Date.parse(applySendSchedule(before, dayMs, app.loadConfig().sendSchedule)) : pastWeekend(app, row, app.now());
    resumedAt.set(key, at);
    return at + _anchorSpreadMs(contactId);
  }
  return async (row) => {
    const fields = { status: 'pending', pausedAt: undefined, pauseReason: undefined };
    if (Date.parse(row.dueAt ?? '') > app.now()) return fields;
    const at = timeOf(row);
    await app.use(distance)(row, at);
    return { ...fields, dueAt: new Date(at).toISOString() };
  };
}
