/** Makes the queue follow an edited sequence. What a person has received stays theirs, so nobody gets a step twice. */
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { inOrder, plan, type Reflowed, type Timing } from '../shared/plan.ts';
import { _anchorSpreadMs, hourMs, nextSendMs } from '../shared/schedule.ts';
import { activeStatuses, hasStatus, type ScheduledEmail } from '../shared/scheduled-email.ts';
import type { Sequence, Step } from '../shared/sequence.ts';
import { sendQueue } from './door.ts';
import { _seqTimingDeps, stepFields } from './enrolment.ts';
import { leaveWhenDone } from './worker/file-sent.ts';

const isActive = (row: ScheduledEmail): boolean => hasStatus(row, activeStatuses);
/** A step that failed, a text that was skipped, and what the user called off are behind the person too. */
const isBehind = ({ status = '', channel, cancelReason }: ScheduledEmail): boolean =>
  /^(?:sent|generated|processing|delivered|done|handed|error|stopped)$/i.test(status) ||
  (status === 'cancelled' && (!cancelReason || (channel === 'text' && cancelReason !== edited)));
const timeOf = ({ sentAt, cloudSendAt, processedAt, dueAt = '' }: ScheduledEmail): number =>
  Date.parse(sentAt || cloudSendAt || processedAt || dueAt);
const byStep = (a: ScheduledEmail, b: ScheduledEmail): number => (a.stepNum ?? 0) - (b.stepNum ?? 0);
const edited = 'sequence edited';

/** A step that is still ahead of a person, and the row that is to carry it. Without a time it is not sent. */
interface Placed {
  step: Step;
  row: ScheduledEmail | undefined;
  dueAt: string | undefined;
  isCut?: boolean;
}

/** The rows of a person's present run: an earlier run of the same sequence, and a mail that is sent again, don't count. */
function presentRun(rows: readonly ScheduledEmail[]): ScheduledEmail[] {
  const steps = rows.filter(({ resendOfSendId }) => !resendOfSendId);
  const run = steps.findLast(isActive)?.enrolledAt;
  return steps.filter(({ enrolledAt }) => enrolledAt === run).toSorted(byStep);
}

const contentOf = ({ channel, liKind, followupId }: Pick<Step, 'channel' | 'liKind' | 'followupId'>): string =>
  [channel, liKind, followupId].join();

/** Whether a row is of a step, also where it has another template of the step's A/B test. */
const isOf = (step: Step, row: ScheduledEmail): boolean =>
  contentOf(step) === contentOf(row) || Boolean(step.ab?.arms.some(({ followupId }) => followupId === row.followupId));

/**
 * The steps still to come: as many are behind the person as they had, and above all those that they had, also out of their order.
 * What an edit put before the last of these has come too late for them.
 */
function stepsAhead(steps: readonly Step[], behind: readonly ScheduledEmail[], waiting: readonly ScheduledEmail[]): Step[] {
  const had = new Set<Step>();
  for (const row of behind) {
    const step = steps.find((one) => !had.has(one) && isOf(one, row));
    if (step) had.add(step);
  }
  const lastHad = steps.findLastIndex((step) => had.has(step));
  const isTooLate = (step: Step): boolean => steps.indexOf(step) < lastHad && !waiting.some((row) => isOf(step, row));
  const left = steps.filter((step) => !had.has(step));
  const ahead = left.filter((step) => !isTooLate(step));
  const [others, tooLate] = [behind.length - had.size, left.length - ahead.length];
  return ahead.slice(Math.max(0, others - tooLate));
}

/** An absence still holds, and what the user put off stays put off. */
function putOffTo(row: ScheduledEmail | undefined, dueAt: string): string {
  return (row?.oooShifted || row?.putOff) && row.dueAt && row.dueAt > dueAt ? row.dueAt : dueAt;
}

function place(sequence: Sequence, timing: Timing, contactId: string, rows: readonly ScheduledEmail[], nowMs: number): Placed[] {
  const steps = inOrder(sequence.steps);
  const [behind, active] = [rows.filter((row) => !row.anchor && isBehind(row)), rows.filter((row) => !row.anchor && isActive(row))];
  const ahead = stepsAhead(
    steps.filter(({ anchor }) => !anchor),
    behind,
    active,
  );
  const prevDueMs = Math.max(0, ...behind.map(timeOf));
  const options = { ...timing, nowMs, delayDays: sequence.delayDays, spreadMs: _anchorSpreadMs(contactId) };

  // Who has had nothing yet keeps the time of their first step, and with it their place in the pace of their batch.
  const first = !prevDueMs && active[0]?.stepNum === 1 && ahead[0]?.stepNum === 1 ? active[0].dueAt : undefined;
  let dated = first
    ? [{ step: ahead[0]!, dueAt: first }, ...plan(ahead.slice(1), { ...options, prevDueMs: Math.max(nowMs, Date.parse(first)) })]
    : plan(ahead, { ...options, prevDueMs });
  // Shorter waits must not make several steps overdue at once, nor have one go at whatever hour the sequence is edited.
  if (!first && dated[0] && Date.parse(dated[0].dueAt) < nowMs) {
    const isDue = Date.parse(active[0]?.dueAt ?? '') <= nowMs;
    const nextMs = nextSendMs(nowMs, timing.sched);
    const dueAt = isDue ? dated[0].dueAt : new Date(nextMs + options.spreadMs).toISOString();
    dated = [{ ...dated[0], dueAt }, ...plan(ahead.slice(1), { ...options, prevDueMs: isDue ? nowMs : nextMs })];
  }
  // What follows a step that stays put off waits from there.
  for (const [at, row] of active.slice(0, dated.length).entries()) {
    const { step, dueAt } = dated[at]!;
    const due = putOffTo(row, dueAt);
    if (due === dueAt) continue;
    const prevDueMs = Date.parse(due) - (step.stepNum === 1 ? 0 : options.spreadMs);
    dated = [...dated.slice(0, at), { ...dated[at]!, dueAt: due }, ...plan(ahead.slice(at + 1), { ...options, prevDueMs })];
  }
  const waiting = dated.map(({ step, dueAt, cut }, at) => ({ step, row: active[at], dueAt: cut ? undefined : dueAt, isCut: cut === true }));

  const free = rows.filter((row) => row.anchor && (isActive(row) || isBehind(row)));
  const anchored = steps.flatMap((step) => {
    if (!step.anchor) return [];
    const at = free.findIndex(({ anchor }) => anchor === step.anchor);
    const [row] = at < 0 ? [] : free.splice(at, 1);
    const dueMs = timing.anchorMs(step.anchor, contactId);
    if (row && isBehind(row)) return [];
    return { step, row, dueAt: dueMs !== null && dueMs > nowMs ? putOffTo(row, new Date(dueMs).toISOString()) : row?.dueAt };
  });
  return [...waiting, ...anchored];
}

export async function reflow(app: App, sequence: Sequence): Promise<Reflowed> {
  const { store } = app;
  const [queue, timing] = [app.use(sendQueue), _seqTimingDeps(app, sequence)];
  const counts: Reflowed = { people: 0, moved: 0, added: 0, cancelled: 0, cut: 0 };
  const people = Map.groupBy(await store.find('scheduled_email', { sequenceId: sequence.id }), ({ contactId = '' }) => contactId);

  for (const [contactId, found] of people) {
    if (!found.some(isActive)) continue;
    await pause();
    // The worker may have sent one since they were found.
    const rows = presentRun(found.flatMap(({ id }) => store.get('scheduled_email', id) ?? []));
    const model = rows.findLast(isActive);
    if (!model) continue;
    counts.people += 1;
    const placed = place(sequence, timing, contactId, rows, app.now());
    const { status = 'pending', pausedAt, pauseReason, fromAccount, enrolledAt } = model;

    const writes = placed.map(({ step, row, dueAt, isCut }) => {
      const fields = stepFields(app, sequence, step);
      if (isCut) counts.cut += 1;
      if (!dueAt) return row && queue.cancel([row], edited);
      if (!row) {
        counts.added += 1;
        return queue.add({ ...fields, contactId, dueAt, status, pausedAt, pauseReason, fromAccount, enrolledAt });
      }
      // A mail leaves some minutes after its time; what waits behind it doesn't move for that.
      const isSame = !step.anchor && Math.abs(Date.parse(dueAt) - Date.parse(row.dueAt ?? '')) < hourMs;
      const due = isSame ? row.dueAt! : dueAt;
      if (due !== row.dueAt) counts.moved += 1;
      const other = fields.followupId !== row.followupId && { subjectOverride: undefined, ab: undefined, arm: undefined };
      return queue.change(row.id, activeStatuses, { ...fields, ...other, dueAt: due });
    });
    const leftOver = rows.filter((row) => isActive(row) && !placed.some((one) => one.row === row));
    const [cancelled] = await Promise.all([queue.cancel(leftOver, edited), ...writes]);
    counts.cancelled += cancelled;
    await leaveWhenDone(app, model);
  }
  return counts;
}

/** Who waits already follows a new send schedule too, or mails would go on a weekend that the user has ruled out since. What is said of an event keeps its day. */
export function followSchedule(app: App): void {
  const scheduleNow = (): string => JSON.stringify(app.loadConfig().sendSchedule ?? {});
  let followed = scheduleNow();
  app.config.onSave(() => {
    if (scheduleNow() === followed) return;
    followed = scheduleNow();
    app.after('the steps that follow the new send schedule', 0, async () => {
      for (const sequence of await app.store.find('sequence')) if (!sequence.eventId) await reflow(app, sequence);
    });
  });
}
