/** The dates of a sequence's steps, the same for enrolment, the editor's preview and the queue after an edit. */
import { counted } from '#core/shared/counted.ts';
import { route, type Route } from '#core/shared/route.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { _schedPartsInTz, _zvHash32, applySendSchedule, dayMs, hourMs, minuteMs, type SendSchedule } from './schedule.ts';
import type { Step } from './sequence.ts';

/** What the dates of one sequence depend on. */
export interface Timing {
  sched: SendSchedule;
  /** No waiting step goes out from here on; 0 when there is no such time. */
  cutoffMs: number;
  /** When the event's last day ends: nothing that leads up to it goes from then on, not even a first step. 0 when there is no such time. */
  overMs: number;
  /** Null when the event has no date. */
  anchorMs(anchor: string, contactId: string): number | null;
  /** `YYYY-MM-DD`, or empty. */
  eventDate: string;
  firstNeverDefer: boolean;
}

export interface PlanOptions extends Partial<Pick<Timing, 'sched' | 'cutoffMs' | 'firstNeverDefer'>> {
  nowMs: number;
  delayDays: number | undefined;
  spreadMs?: number;
  /** When the last step that the person received went out. */
  prevDueMs?: number;
}
export interface Planned {
  step: Step;
  dueAt: string;
  /** It falls on or after the cut-off, and is not sent. */
  cut?: true;
}

export function waitOf({ waitDays = 0 }: Pick<Step, 'waitDays'>, delayDays: number | undefined): number {
  return waitDays >= 1 ? waitDays : Math.max(1, delayDays || 1);
}

/** The calendar day of an instant; on this computer's clock when the zone is empty. */
export function dayIn(ms: number, zone: string | undefined): string {
  if (!zone) return localDay(new Date(ms));
  const { year, month, day } = _schedPartsInTz(ms, zone);
  return `${year}-${month}-${day}`;
}

/** Dates steps that wait for one another; never two on one day. */
export function plan(steps: readonly Step[], options: PlanOptions): Planned[] {
  const { nowMs, delayDays, sched = {}, spreadMs = 0, cutoffMs = 0, firstNeverDefer = false } = options;
  let prev = options.prevDueMs ?? 0;
  return steps.map((step) => {
    const isFirst = step.stepNum === 1 && !prev;
    const offset = isFirst ? 5 * minuteMs : waitOf(step, delayDays) * dayMs;
    let due = Date.parse(applySendSchedule(prev || nowMs, offset, sched, isFirst, isFirst && firstNeverDefer));
    for (let moves = 0; prev && moves < 7 && dayIn(due, sched.tz) <= dayIn(prev, sched.tz); moves += 1)
      due = Date.parse(applySendSchedule(due, dayMs, sched));
    prev = due;
    const given = isFirst ? due : due + spreadMs;
    return { step, dueAt: new Date(given).toISOString(), ...(cutoffMs > 0 && !isFirst && given >= cutoffMs && { cut: true as const }) };
  });
}

/** How long after the first of a run its k-th send goes: 10 to 30 seconds after the one before. */
export function enrolStagger(k: number): number {
  return k && k * 20_000 - 5000 + (_zvHash32(String(k)) % 10_000);
}

/** How long the first steps of so many people take; empty where they are out within the hour. */
export function paceWords(count: number): string {
  const hours = Math.round(enrolStagger(Math.max(0, count - 1)) / hourMs);
  return hours ? `The first steps go out one after another, over about ${counted(hours, 'hour')}.` : '';
}

/** The gap between the k-th send of a run and the next. */
export function gapFrom(stagger: (k: number) => number): (k: number) => number {
  return (k) => Math.max(0, stagger(k + 1) - stagger(k));
}

export function inOrder(steps: readonly (Step | null)[] = []): Step[] {
  return steps.filter((step) => step !== null).toSorted((a, b) => a.stepNum - b.stepNum);
}

export interface PreviewedStep {
  stepNum: number;
  /** Empty when it can't be dated. */
  dueAt: string;
  cut: boolean;
  wait?: number;
  anchor?: string;
  past?: boolean;
}

/** When each step would go out if someone were enrolled now. */
export function previewPlan(
  given: readonly (Step | null)[],
  delayDays: number | undefined,
  nowMs: number,
  timing: Timing,
): PreviewedStep[] {
  const [steps, isOver] = [inOrder(given), timing.overMs > 0 && nowMs >= timing.overMs];
  const waiting = plan(
    steps.filter(({ anchor }) => !anchor),
    { ...timing, nowMs, delayDays },
  ).map(({ step, dueAt, cut = isOver }) => ({ stepNum: step.stepNum, dueAt, cut, wait: step.stepNum === 1 ? 0 : waitOf(step, delayDays) }));
  const anchored = steps.flatMap(({ stepNum, anchor }) => {
    if (!anchor) return [];
    const at = timing.anchorMs(anchor, '');
    return { stepNum, anchor, dueAt: at === null ? '' : new Date(at).toISOString(), cut: false, past: at !== null && at < nowMs };
  });
  return [...waiting, ...anchored].toSorted((a, b) => a.stepNum - b.stepNum);
}

/** Whether two versions of the steps differ in what the queue depends on. */
export function timingChanged(before: readonly Step[], after: readonly Step[]): boolean {
  const signature = (steps: readonly Step[]): string =>
    steps
      .map(({ stepNum, followupId, anchor, waitDays = 0, channel }) => [stepNum, followupId, anchor, waitDays, channel].join(':'))
      .join('|');
  return signature(before) !== signature(after);
}

export const previewSequence: Route<
  { id?: string | undefined; delayDays?: number | undefined; steps: Step[] },
  { ok: true; eventDate: string; steps: PreviewedStep[] }
> = route('POST', '/api/sequence/preview');

export type Reflowed = Record<'people' | 'moved' | 'added' | 'cancelled' | 'cut', number>;
/** Makes what is queued follow the sequence as it is saved now. */
export const reflowSequence: Route<{ id: string }, { ok: true } & Reflowed> = route('POST', '/api/sequence/reflow');
