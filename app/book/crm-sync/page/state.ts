import type { Plan } from '../shared/plan.ts';
import type { Environment, KnownSystem, RunSummary, SyncStatus } from '../shared/sync.ts';

/** One opening of the wizard. */
export interface Wizard {
  /** Pick and connect, dry run, import, keep in step. */
  step: number;
  status: (SyncStatus & { known: KnownSystem[] }) | null;
  system: string;
  plan: Plan | null;
  /** By the object's name, a dot and the source field's name. */
  edits: Record<string, { action?: string; label?: string }>;
  run: RunSummary | null;
  err: string;
  /** Null until they are listed. */
  dynEnvs: Environment[] | null;
}

export function freshWizard(): Wizard {
  return { step: 1, status: null, system: '', plan: null, edits: {}, run: null, err: '', dynEnvs: null };
}
