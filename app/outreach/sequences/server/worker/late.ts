/** What fell due while the computer was off. */
import type { App } from '#core/server/app.ts';
import { _evWindowMs } from '#day/calendar/shared/event-clock.ts';
import { _evStartHM, ZV_ANCHOR_MAP } from '../../shared/event-times.ts';
import { dayIn, plan } from '../../shared/plan.ts';
import { _anchorSpreadMs, dayMs, type SendSchedule } from '../../shared/schedule.ts';
import { hasStatus, type ScheduledEmail } from '../../shared/scheduled-email.ts';
import { eventMail, sendQueue } from '../door.ts';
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

/** After a mail that went days late, those behind it that are overdue too keep their distance to it, so that they don't all go at once. */
export async function keepDistance(
  app: App,
  { id, contactId = '', sequenceId = '', kind, anchor, dueAt = '' }: ScheduledEmail,
): Promise<void> {
  const { store, use } = app;
  const sched: SendSchedule = sequenceId ? { ...app.loadConfig().sendSchedule, countWeekends: true } : {};
  const dayOf = (at: string | number): number => Date.parse(dayIn(new Date(at).getTime(), sched.tz));
  const [today, lateMs] = [dayOf(app.now()), dayOf(app.now()) - dayOf(dueAt)];
  const row = store.get('scheduled_email', id);
  if (anchor || kind || lateMs <= 0 || !row || !hasStatus(row, ['sent', 'processing'])) return;

  const behind = (await store.find('scheduled_email', { contactId, status: 'pending' }))
    .filter((other) => (other.sequenceId ?? '') === sequenceId && !other.anchor && !other.kind && (other.dueAt ?? '') > dueAt)
    .toSorted((a, b) => a.dueAt!.localeCompare(b.dueAt!));
  const [next] = behind;
  if (!next || dayOf(next.dueAt!) > today || dayOf(next.dueAt!) === dayOf(dueAt)) return;

  const sequence = store.get('sequence', sequenceId);
  const spreadMs = sequenceId ? _anchorSpreadMs(contactId) : 0;
  const waitOf = (at: number): number => (dayOf(behind[at]!.dueAt!) - dayOf(behind[at - 1]?.dueAt ?? dueAt)) / dayMs;
  const dated = plan(
    behind.map(({ stepNum = 0 }, at) => ({ stepNum, waitDays: waitOf(at) })),
    {
      sched,
      spreadMs,
      nowMs: app.now(),
      delayDays: 1,
      prevDueMs: Date.parse(dueAt) - spreadMs + lateMs,
      cutoffMs: sequence ? _seqTimingDeps(app, sequence).cutoffMs : 0,
    },
  );
  for (const [at, planned] of dated.entries()) {
    const other = behind[at]!;
    if (planned.cut) await use(sendQueue).cancel([other], tooLate);
    else await use(sendQueue).change(other.id, ['pending'], { dueAt: planned.dueAt });
  }
}
