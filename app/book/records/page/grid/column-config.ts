import { ask } from '#core/page/ask.ts';
import { isTableName } from '#core/shared/records.ts';
import { columnConfig, type Columns } from '../../shared/column-routes.ts';

export type ColumnChoice = Pick<Columns, 'columns' | 'availableFields'> & Partial<Columns>;

export const _columnConfigCache: { [type: string]: ColumnChoice } = {};

/** The columns of a type's grid. What can't be read is empty this once and asked for again, and so is a type that has no fields until its first record. */
export async function _getColumnConfig(type: string, forceReload = false): Promise<ColumnChoice> {
  const known = _columnConfigCache[type];
  if (known && !forceReload) return known;
  const answer = isTableName(type) ? await ask(columnConfig, { type }) : { ok: false as const };
  if (!answer.ok || !Array.isArray(answer.columns)) return { columns: [], availableFields: [] };
  if (!answer.columns.length) return answer;
  return (_columnConfigCache[type] = answer);
}

export function _invalidateColumnCache(type: string): void {
  delete _columnConfigCache[type];
}
