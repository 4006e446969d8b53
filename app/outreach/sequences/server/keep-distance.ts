import type { App } from '#core/server/app.ts';
import { dayIn, plan } from '../shared/plan.ts';
import { _anchorSpreadMs, dayMs, daysLater, type SendSchedule } from '../shared/schedule.ts';
import { activeStatuses, hasStatus, type ScheduledEmail } from '../shared/scheduled-email.ts';
import { sendQueue } from './door.ts';
import { _seqTimingDeps } from './enrolment.ts';
import { tooLate } from './worker/late.ts';

/**
 * A mail goes, or is to go, days after its time. What waits behind it for the same person, and would go on that day or before it,
 * keeps its distance: nobody gets two steps at once, or the third before the second. `but` are mails that move by themselves.
 */
export async function keepDistance(
  app: App,
  { id, contactId = '', sequenceId = '', stepNum, kind, anchor, dueAt = '' }: ScheduledEmail,
  atMs: number,
  but: readonly string[] = [id],
): Promise<void> {
  const { store, use } = app;
  const sched: SendSchedule = sequenceId ? { ...app.loadConfig().sendSchedule, countWeekends: true } : {};
  const dayOf = (at: string | number): number => Date.parse(dayIn(new Date(at).getTime(), sched.tz));
  if (anchor || kind || !(Date.parse(dueAt) < atMs) || dayOf(dueAt) === dayOf(atMs)) return;

  const behind = (await store.find('scheduled_email', { contactId }))
    .filter((row) => (row.sequenceId ?? '') === sequenceId && !row.anchor && !row.kind && (row.dueAt ?? '') > dueAt)
    .filter((row) => hasStatus(row, activeStatuses) && !but.includes(row.id))
    .toSorted((a, b) => a.dueAt!.localeCompare(b.dueAt!));
  const [next] = behind;
  if (!next || dayOf(next.dueAt!) > dayOf(atMs) || dayOf(next.dueAt!) === dayOf(dueAt)) return;

  const sequence = store.get('sequence', sequenceId);
  const spreadMs = sequenceId ? _anchorSpreadMs(contactId) : 0;
  // Each later step goes a little after its planned time, which may be past midnight; the first has no such delay.
  const own = Date.parse(dueAt) - (stepNum === 1 ? 0 : spreadMs);
  const planned = [own, ...behind.map((row) => Date.parse(row.dueAt!) - spreadMs)].map(dayOf);
  const daysAfter = (at: number): number => (planned[at + 1]! - planned[at]!) / dayMs;
  const dated = plan(
    behind.map(({ stepNum = 0 }, at) => ({ stepNum, waitDays: daysAfter(at) })),
    {
      sched,
      spreadMs,
      nowMs: app.now(),
      delayDays: 1,
      prevDueMs: daysLater(own, (dayOf(atMs) - dayOf(dueAt)) / dayMs, sched.tz ?? ''),
      cutoffMs: sequence ? _seqTimingDeps(app, sequence).cutoffMs : 0,
    },
  );
  for (const [at, { cut, dueAt: due }] of dated.entries()) {
    const row = behind[at]!;
    if (cut) await use(sendQueue).cancel([row], tooLate);
    else await use(sendQueue).change(row.id, activeStatuses, { dueAt: due });
  }
}
