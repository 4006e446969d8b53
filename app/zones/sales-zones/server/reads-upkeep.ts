// Has the AI reads that a manager's page shows run again when something new has happened.
import { reasonOf } from '#core/server/trouble.ts';
import type { Refused } from '#core/shared/route.ts';
import * as fiscal from '#book/deals/shared/fiscal-quarters.ts';
import type { ReadsParts } from '#team/dashboard/server/door.ts';
import { periodOf, type StoredRead } from '../shared/analysis.ts';
import type { LastRun, ReadsStatus } from '../shared/routes.ts';

/** A younger read is left alone, whatever has happened since. */
export const STALE_HOURS = 20;
export const MAX_A_RUN = 6;
const hour = 3_600_000;
const CLOSED_ONLY: ReadonlySet<string> = new Set(['revenue', 'won']);

export interface DueView {
  metric: string;
  /** Empty for the whole team. */
  rep: string;
  range: string;
  /** When it was last read this quarter; 0 when it was not. */
  fresh: number;
}

const keyOf = ({ metric, rep }: Pick<DueView, 'metric' | 'rep'>): string => `${metric}|${rep.toLowerCase()}`;

/**
 * The views to look at now: first those that were never read this quarter, then the oldest. `tried` tells when one could not
 * be read, as while nothing is won yet in a new quarter; it lets the others go first.
 */
export function plan(
  reads: readonly StoredRead[],
  now: number,
  from: Partial<fiscal.FiscalStart> | null,
  seed: readonly string[],
  tried: ReadonlyMap<string, number> = new Map(),
): DueView[] {
  const quarter = fiscal.of(now, from).key;
  const views = new Map(seed.map((metric) => [`${metric}|`, { metric, rep: '', range: 'quarter', fresh: 0 }]));
  for (const read of reads) {
    const { metric = '', rep = '', runAt, createdAt } = read;
    if (!seed.includes(metric)) continue;
    const key = keyOf({ metric, rep });
    const view = views.get(key) ?? { metric, rep, range: 'quarter', fresh: 0 };
    if (periodOf(read, from) === quarter) view.fresh = Math.max(view.fresh, Date.parse(runAt || createdAt || '') || 0);
    views.set(key, view);
  }
  const turn = (view: DueView): number => Math.max(view.fresh, tried.get(keyOf(view)) ?? 0);
  return [...views.values()].filter(({ fresh }) => now - fresh >= STALE_HOURS * hour).sort((a, b) => turn(a) - turn(b));
}

export type RunAnswer =
  | { ok: true; due: number; ran: number; failed: number; skipped: number }
  | { ok: true; busy: true }
  | { ok: true; off: true; ran: 0 }
  | Refused;
export interface Upkeep {
  run(): Promise<RunAnswer>;
  status(): ReadsStatus;
}
type Needed = Pick<ReadsParts, 'enabled' | 'readsAll' | 'seed' | 'runRead' | 'log'> &
  Partial<Pick<ReadsParts, 'fiscalStart' | 'changedSince' | 'closedSince'>>;

export function make(deps: Needed, now: () => number = Date.now): Upkeep {
  let isBusy = false;
  let last: LastRun | undefined;
  const tried = new Map<string, number>();

  function standing(): { on: boolean; why: string } {
    try {
      const { on, why } = deps.enabled();
      return { on, why: on ? '' : why.slice(0, 160) };
    } catch {
      return { on: false, why: '' };
    }
  }

  async function isWorthIt({ metric, fresh }: DueView): Promise<boolean> {
    const isNews = CLOSED_ONLY.has(metric) ? deps.closedSince : deps.changedSince;
    if (!fresh || !isNews) return true;
    return isNews(fresh).catch(() => false);
  }

  async function read(view: DueView): Promise<boolean> {
    const { metric, rep, range } = view;
    const answer = await deps.runRead({ metric, rep, range }).catch(() => undefined);
    return answer?.ok === true && !('empty' in answer && answer.empty);
  }

  async function runDue(): Promise<RunAnswer> {
    const due = plan(deps.readsAll(), now(), deps.fiscalStart?.() ?? null, deps.seed, tried);
    const counts = { ran: 0, failed: 0, skipped: 0 };
    for (const view of due) {
      if (counts.ran + counts.failed === MAX_A_RUN || (counts.failed === 2 && !counts.ran)) break;
      if (!(await isWorthIt(view))) counts.skipped += 1;
      else if (await read(view)) counts.ran += 1;
      else {
        counts.failed += 1;
        tried.set(keyOf(view), now());
      }
    }
    last = { at: new Date(now()).toISOString(), off: '', ...counts };
    const { ran, failed, skipped } = counts;
    const more = [skipped > 0 && `${skipped} left alone (nothing new)`, failed > 0 && `${failed} could not be run`].filter(Boolean);
    if (ran || failed) deps.log(['[zone reads] ' + ran + ' read(s) brought up to date for this quarter', ...more].join(', '));
    return { ok: true, due: due.length, ...counts };
  }

  return {
    async run() {
      if (isBusy) return { ok: true, busy: true };
      isBusy = true;
      try {
        const { on, why } = standing();
        if (on) return await runDue();
        last = { at: new Date(now()).toISOString(), off: why || 'off', ran: 0, failed: 0, skipped: 0 };
        return { ok: true, off: true, ran: 0 };
      } catch (error) {
        return { ok: false, error: reasonOf(error) };
      } finally {
        isBusy = false;
      }
    },
    status: () => ({ ok: true, ...standing(), ...(last && { last }), staleHours: STALE_HOURS, max: MAX_A_RUN }),
  };
}
