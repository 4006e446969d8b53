import type { App } from '#core/server/app.ts';
import { _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { _evStartHM, ZV_ANCHOR_MAP } from '../../shared/event-times.ts';
import { dayMs, hourMs } from '../../shared/schedule.ts';
import type { ScheduledEmail } from '../../shared/scheduled-email.ts';
import { eventMail } from '../door.ts';
import { _seqTimingDeps } from '../enrolment.ts';

export const tooLate = 'too late for its event';

/** From when on an event has overtaken what is said of it: nobody is invited to last week, or told on the day that it is tomorrow. */
function overtakenMs(app: App, { sequenceId = '', anchor = '', stepNum }: ScheduledEmail): number {
  const sequence = app.store.get('sequence', sequenceId);
  const [daysFromEvent = 0] = ZV_ANCHOR_MAP.get(anchor) ?? [];
  if (!sequence?.eventId || daysFromEvent > 0) return Infinity;
  const { cutoffMs, overMs } = _seqTimingDeps(app, sequence);
  if (!cutoffMs) return Infinity;
  const { record = null } = app.use(eventMail).eventOf(sequence) ?? {};
  if (anchor === 'event_day_of') return _evStartHM(record) ? _evWindowMs(record).startsAt : overMs;
  // A first step answers what the person just did, such as registering on the day itself.
  return !anchor && stepNum === 1 ? overMs : cutoffMs;
}

/** Whether a mail that was to go before its event would go when that has overtaken it. */
export function isTooLate(app: App, row: ScheduledEmail, atMs: number = app.now()): boolean {
  const until = overtakenMs(app, row);
  return Date.parse(row.dueAt ?? '') < until && atMs >= until;
}

/** Whether a mail says that its event is a week away, and has waited for so long that it isn't. One that was put off by hand has another time. */
export function isWeekGone({ now }: App, { anchor, dueAt = '' }: ScheduledEmail): boolean {
  return anchor === 'event_week_before' && now() - Date.parse(dueAt) > 2 * dayMs;
}

/** What is said of an event can't wait any longer than that. */
function isOrdinaryStep({ store }: App, { sequenceId = '' }: ScheduledEmail): boolean {
  return Boolean(sequenceId) && !store.get('sequence', sequenceId)?.eventId;
}

/** Whether a mail goes hours after its time, as after days with the computer off. */
export function isOverdue(app: App, row: ScheduledEmail): boolean {
  return !row.channel && isOrdinaryStep(app, row) && app.now() - Date.parse(row.dueAt ?? '') > hourMs;
}

/** Whether a step was due so long ago that its words may be out of date: only the user can tell. What its event has overtaken needs no such look. */
export function isLongForgotten(app: App, row: ScheduledEmail): boolean {
  return Boolean(row.sequenceId) && app.now() - Date.parse(row.dueAt ?? '') > 31 * dayMs && overtakenMs(app, row) === Infinity;
}
