import type { DuplicateGroup } from '../../shared/duplicates.ts';

/** The records that look the same, as the page shows them. */
export const _dupesState: { type: string; groups: DuplicateGroup[] } = { type: 'contact', groups: [] };

export interface Leftovers {
  keepId: string;
  ids: string[];
  /** A sentence for each record that still points at a merged one. */
  errors: string[];
}
/** The merges of this window that left references behind, since all groups were last merged at once. */
export const _dupesErrLog: Leftovers[] = [];
