import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { DAY } from '../shared/days.ts';
import { kindOf } from '../shared/kinds.ts';
import type { WorkDone } from '../shared/proposal.ts';
import type { Rollup, Worth } from '../shared/runs.ts';

const mostRecent = 30;

export function worthOf(done: readonly WorkDone[]): Worth {
  const minutes = done.reduce((sum, one) => sum + one.minutes, 0);
  return { count: done.length, minutes, hours: Math.round(minutes / 6) / 10 };
}

export async function rollup({ store, now }: App, days: number): Promise<Rollup> {
  const since = new Date(now() - days * DAY).toISOString();
  const done: WorkDone[] = [];
  await eachInSteps(await store.findLiteSoon('work_done', ['at']), ({ id, at }) => {
    if (String(at) >= since) done.push(...store.findLeanIds('work_done', [id]));
  });
  const byKind = [...Map.groupBy(done, ({ kind }) => kind)].map(([kind, all]) => {
    const { count, minutes } = worthOf(all);
    return [kind, { label: all[0]?.label || kindOf(kind).label, count, minutes }] as const;
  });
  const recent = done.toSorted((a, b) => b.at.localeCompare(a.at)).slice(0, mostRecent);
  return { ok: true, days, ...worthOf(done), byKind: Object.fromEntries(byKind), recent };
}
