import { on } from '#core/page/handlers.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';

const idOf = (row: AnyRecord): string => firstText(row, 'companyId', 'id');

/** The records that a run goes through: those that are ticked, else every row of the list. */
export function _etBulkTargetIds(type: string): string[] {
  const { ids } = on._getSelectionForType(type);
  return ids.length ? ids : (on._entityRows[type] ?? []).map(idOf).filter(Boolean);
}

export function hasTicked(type: string): boolean {
  return on._getSelectionForType(type).ids.length > 0;
}

/** Finds a company among the rows of the list, or among the ticked ones that a filter hides; one that it doesn't hold has no fields. */
export function rowsById(): (id: string) => Partial<AnyRecord> {
  const held = [...on._getSelectionForType('company').items, ...(on._entityRows['company'] ?? [])];
  const rows = new Map(held.map((row) => [idOf(row), row]));
  return (id) => rows.get(id) ?? {};
}

export function siteOf(row: Partial<AnyRecord>): string {
  return firstText(row, 'companyUrl', 'url').trim();
}

/** What was ticked is done, and the list shows what changed. */
export function endRun(done: readonly string[]): void {
  on._etClearSelection('company', done);
  void on.filterCompanyList(false);
}
