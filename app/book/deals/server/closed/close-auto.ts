import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import type { CloseReview } from '../../shared/close-reason.ts';
import type { Opportunity, StageChange } from '../../shared/opportunity.ts';
import { historyOf, isClosed } from '../../shared/stages.ts';
import { timeOf } from '../../shared/stall.ts';

const day = 86_400_000;
const reportsAtOnce = 4;

/** When a closed deal began. Its own stamps come before the account's first touch, which can be years older than a second deal. */
export function openedOf(deal: Opportunity, closedIso: string, history: readonly StageChange[], firstTouchMs = 0): string {
  const closed = timeOf(closedIso) || Infinity;
  const counts = (time: number): boolean => time > 0 && time <= closed;
  if (deal.startedAt && counts(timeOf(deal.startedAt))) return deal.startedAt;
  const own = [history[0]?.at, deal.createdAt].map(timeOf).filter(counts);
  const opened = own.length ? Math.min(...own) : firstTouchMs;
  return counts(opened) ? new Date(opened).toISOString() : '';
}

/** Whether a deal's review must be built again. */
export function stale(review: Partial<CloseReview> | null | undefined, closedDay: string): boolean {
  if (!review) return true;
  const { openedAt, closedAt = '', contactsEngaged = 0, contactsOnAccount = 0 } = review;
  const reviewed = _cfDayOf(closedAt);
  if (reviewed && closedDay && reviewed !== closedDay) return true;
  return (timeOf(closedAt) > 0 && timeOf(openedAt) - timeOf(closedAt) > day) || contactsEngaged > contactsOnAccount;
}

/** Deals that came closed from elsewhere, with no stage begun here, get their report on request only, and none is tried twice. */
export function reportDue(deal: Opportunity): boolean {
  const isWritten = Boolean(deal.dealReport?.html) && deal.dealReport?.mode !== 'open';
  const isClosedHere = deal.source !== 'Pipeline CRM' && historyOf(deal).length > 0;
  return isClosed(deal) && !isWritten && isClosedHere && !deal.dealReportAutoAt;
}

type Soon<Value> = Value | Promise<Value>;
export interface ReviewServices {
  opps(): Soon<Iterable<Opportunity>>;
  reviewOf(id: string): Soon<Partial<CloseReview> | null | undefined>;
  closedDayOf(deal: Opportunity): string;
  /** Whether the report is for this install to write, rather than a colleague's. */
  looksAfter(deal: Opportunity): boolean;
  rebuild(id: string): Promise<unknown>;
  reportsOn(): Soon<boolean | { on: boolean; why?: string }>;
  markTried(id: string): Promise<unknown>;
  writeReport(id: string): Promise<{ ok: boolean }>;
  log(line: string): void;
  /** Runs work once, later, without keeping the process alive for it. */
  after(ms: number, work: () => unknown): void;
}
export interface Swept {
  ok: true;
  at: string;
  rebuilt: number;
  wrote: number;
  failed: number;
  waiting: number;
  /** Why no reports are written; empty when they are. */
  off: string;
}
export interface ReviewRun {
  sweep(): Promise<Swept | { ok: true; busy: true } | Refused>;
  /** Asks for a sweep shortly; while one is pending, asking again changes nothing. */
  soon(delay?: number): void;
  /** The last sweep. */
  status(): Partial<Swept> & { ok: true };
}

/** One step that fails stops no other. */
async function attempt<Result>(step: () => Soon<Result>): Promise<{ result: Result } | undefined> {
  try {
    return { result: await step() };
  } catch {
    return undefined;
  }
}

function lineOf({ rebuilt, wrote, failed, waiting }: Swept): string {
  const more = [failed && `, ${failed} could not be written`, waiting && `, ${waiting} still to write`].filter(Boolean).join('');
  return `[deals] closed deals: ${rebuilt} review(s) brought into step, ${wrote} report(s) written${more}`;
}

/** The run that keeps the reviews of closed deals in step, and writes the reports of those that have just closed. */
export function make(services: ReviewServices): ReviewRun {
  let [isBusy, isPending] = [false, false];
  let last: Swept | undefined;

  async function sweepOnce(): Promise<Swept> {
    const swept: Swept = { ok: true, at: new Date().toISOString(), rebuilt: 0, wrote: 0, failed: 0, waiting: 0, off: '' };
    const due: Pick<Opportunity, 'id' | 'closeDate'>[] = [];
    for (const deal of await services.opps()) {
      await pause();
      if (!deal.id || !isClosed(deal)) continue;
      if (reportDue(deal) && services.looksAfter(deal)) due.push({ id: deal.id, closeDate: deal.closeDate ?? '' });
      const review = await attempt(() => services.reviewOf(deal.id));
      if (stale(review?.result, services.closedDayOf(deal)) && (await attempt(() => services.rebuild(deal.id)))) swept.rebuilt += 1;
    }
    const reports = (await attempt(services.reportsOn))?.result ?? false;
    const { on, why } = typeof reports === 'boolean' ? { on: reports, why: '' } : reports;
    const latest = on ? due.toSorted((a, b) => String(b.closeDate).localeCompare(String(a.closeDate))).slice(0, reportsAtOnce) : [];
    for (const { id } of latest) {
      // Marked first, so that a report which fails is not tried again and again.
      if (!(await attempt(() => services.markTried(id)))) continue;
      swept[(await attempt(() => services.writeReport(id)))?.result.ok ? 'wrote' : 'failed'] += 1;
    }
    return { ...swept, waiting: due.length - swept.wrote - swept.failed, off: on ? '' : why || 'off' };
  }

  const sweep: ReviewRun['sweep'] = async () => {
    if (isBusy) return { ok: true, busy: true };
    isBusy = true;
    try {
      last = await sweepOnce();
      if (last.rebuilt || last.wrote || last.failed) services.log(lineOf(last));
      return last;
    } catch (error) {
      return { ok: false, error: reasonOf(error) };
    } finally {
      isBusy = false;
    }
  };

  return {
    sweep,
    soon(delay = 20_000) {
      if (isPending) return;
      isPending = true;
      services.after(delay, () => {
        isPending = false;
        return sweep();
      });
    },
    status: () => last ?? { ok: true },
  };
}
