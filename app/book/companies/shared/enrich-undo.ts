import { route, type Route } from '#core/shared/route.ts';

export interface EnrichUndo {
  companyId: string;
  /** What the enrichment wrote, by field. */
  filled: { [field: string]: unknown };
}
/** Empties the fields that still hold what was written; those changed since are kept. */
export const undoEnrich: Route<EnrichUndo, { ok: true; cleared: string[]; kept: string[] }> = route('POST', '/api/company-enrich/undo');
