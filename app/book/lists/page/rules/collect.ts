import type { ListRules } from '../../shared/list.ts';
import { _lrState } from './state.ts';

function typed(id: string): string | undefined {
  return (document.getElementById(id) as HTMLInputElement | null)?.value;
}

/** People type what a column is headed with; the rule keeps the field's own name. */
function fieldNamed(listId: string, text: string): string {
  const offered = [...document.querySelectorAll<HTMLOptionElement>(`[id="lrFieldsDatalist_${listId}"] option`)];
  if (offered.some(({ value }) => value === text)) return text;
  return offered.find(({ textContent }) => textContent.toLowerCase() === text.toLowerCase())?.value ?? text;
}

/** The rules as they stand on the page; nothing when the list's card was never drawn. */
export function _lrCollect(listId: string): ListRules | undefined {
  const state = _lrState[listId];
  if (!state) return undefined;
  state.conds = state.conds.map(({ field, op, value }, at) => ({
    field: fieldNamed(listId, (typed(`lrF_${listId}_${at}`) ?? field ?? '').trim()),
    op: typed(`lrO_${listId}_${at}`) ?? op ?? 'eq',
    value: typed(`lrV_${listId}_${at}`) ?? value ?? '',
  }));
  const auto = document.getElementById(`lrAuto_${listId}`) as HTMLInputElement | null;
  if (auto) state.autoGrow = auto.checked;
  const { entityType, match, autoGrow, conds } = state;
  return { entityType, match, autoGrow, conditions: conds.filter(({ field }) => field) };
}
