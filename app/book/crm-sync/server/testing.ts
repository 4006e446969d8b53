import type { TestApp } from '#core/server/testing.ts';
import type { PlanEdits } from '../shared/plan.ts';
import { syncApply, syncPlan, syncPrefs, type RunSummary } from '../shared/sync.ts';

/** What the wizard does from its dry run on; from then on changes go back to the system, which is read again by hand. */
export async function bringOver(app: TestApp, system: string, edits: PlanEdits = {}): Promise<RunSummary> {
  const planned = await app.api(syncPlan, { system });
  const applied = planned.ok ? await app.api(syncApply, { planId: planned.plan.id, edits }) : planned;
  if (!applied.ok) throw new Error(applied.error);
  await app.api(syncPrefs, { system, push: true, pull: 'manual' });
  return applied.run;
}
