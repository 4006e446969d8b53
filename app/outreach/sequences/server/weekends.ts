/** The weekends on which the user sends nothing. */
import type { App } from '#core/server/app.ts';
import { _anchorSpreadMs, _schedIsWeekend, applySendSchedule } from '../shared/schedule.ts';
import type { ScheduledEmail } from '../shared/scheduled-email.ts';

/** Whether a mail is a step that the user's weekends hold back; what is said of an event keeps its day. */
function restsOnWeekends({ loadConfig, store }: App, { sequenceId = '' }: ScheduledEmail): boolean {
  return Boolean(sequenceId && !store.get('sequence', sequenceId)?.eventId && loadConfig().sendSchedule?.skipWeekends);
}

/** Whoever moves mails by a number of days has no weekend in mind: a step that would come to one goes at its hour on the next working day. */
export function pastWeekend(app: App, row: ScheduledEmail, atMs: number): number {
  const at = new Date(atMs);
  while (restsOnWeekends(app, row) && _schedIsWeekend(at.getTime(), app.loadConfig().sendSchedule?.tz ?? '')) at.setDate(at.getDate() + 1);
  return at.getTime();
}

/** A step that waited while the computer was off may find a weekend, on which the user sends nothing: then, when it goes. */
export function afterWeekend(app: App, row: ScheduledEmail): number | undefined {
  const sched = app.loadConfig().sendSchedule ?? {};
  const [zone, { contactId = '', dueAt = '' }] = [sched.tz ?? '', row];
  // What is due on a weekend was put there by hand.
  if (!restsOnWeekends(app, row) || !_schedIsWeekend(app.now(), zone) || _schedIsWeekend(Date.parse(dueAt), zone)) return undefined;
  return Date.parse(applySendSchedule(app.now(), 0, sched)) + _anchorSpreadMs(contactId);
}
