import { labelOf } from '#book/records/shared/columns.ts';
import type { ListRules } from '../../shared/list.ts';
import { _lrState } from './state.ts';

function typed(id: string): string | undefined {
  return (document.getElementById(id) as HTMLInputElement | null)?.value;
}

/** The box says what a column is headed with, or what was typed; the rule keeps the field's own name. */
function fieldNamed(listId: string, text: string, before = ''): string {
  if (text === labelOf(before)) return before;
  const offered = [...document.querySelectorAll<HTMLOptionElement>(`[id="lrFieldsDatalist_${listId}"] option`)];
  const named =
    offered.find(({ dataset }) => dataset['field'] === text) ?? offered.find(({ value }) => value.toLowerCase() === text.toLowerCase());
  return named?.dataset['field'] ?? text;
}

/** The rules as they stand on the page; nothing when the list's card was never drawn. */
export function _lrCollect(listId: string): ListRules | undefined {
  const state = _lrState[listId];
  if (!state) return undefined;
  state.conds = state.conds.map(({ field, op, value }, at) => ({
    field: fieldNamed(listId, (typed(`lrF_${listId}_${at}`) ?? field ?? '').trim(), field),
    op: typed(`lrO_${listId}_${at}`) ?? op ?? 'eq',
    value: typed(`lrV_${listId}_${at}`) ?? value ?? '',
  }));
  const auto = document.getElementById(`lrAuto_${listId}`) as HTMLInputElement | null;
  if (auto) state.autoGrow = auto.checked;
  const { entityType, match, autoGrow, conds } = state;
  return { entityType, match, autoGrow, conditions: conds.filter(({ field }) => field) };
}
