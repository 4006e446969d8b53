import type { App } from '#core/server/app.ts';
import { _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { _evStartHM, ZV_ANCHOR_MAP } from '../../shared/event-times.ts';
import type { ScheduledEmail } from '../../shared/scheduled-email.ts';
import { eventMail } from '../door.ts';
import { _seqTimingDeps } from '../enrolment.ts';

export const tooLate = 'too late for its event';

/**
 * Whether an event has overtaken what is said of it: nobody is invited to last week, or told on the day that it is tomorrow.
 * What the user sends by hand after that goes.
 */
export function isTooLate(app: App, { sequenceId = '', anchor = '', stepNum, dueAt = '' }: ScheduledEmail): boolean {
  const sequence = app.store.get('sequence', sequenceId);
  const [daysFromEvent = 0] = ZV_ANCHOR_MAP.get(anchor) ?? [];
  if (!sequence?.eventId || daysFromEvent > 0) return false;
  const { cutoffMs, overMs } = _seqTimingDeps(app, sequence);
  if (!cutoffMs) return false;
  const { record = null } = app.use(eventMail).eventOf(sequence) ?? {};
  const until = {
    event_week_before: cutoffMs,
    event_day_before: cutoffMs,
    event_day_of: _evStartHM(record) ? _evWindowMs(record).startsAt : overMs,
    // A first step answers what the person just did, such as registering on the day itself.
    '': stepNum === 1 ? overMs : cutoffMs,
  }[anchor];
  return until !== undefined && Date.parse(dueAt) < until && app.now() >= until;
}
