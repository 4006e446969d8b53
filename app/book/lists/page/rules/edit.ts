import { ask } from '#core/page/ask.ts';
import { html } from '#core/page/html.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { listFields } from '../../shared/rule-routes.ts';
import { _lrRender, type ListPlaced } from './card.ts';
import { _lrCollect } from './collect.ts';
import { _lrState, type EditedRules } from './state.ts';

/** The fields of each record type, as suggestions. */
export const _lrFieldsCache: { [type: string]: Promise<string[]> } = {};

export function _lrFieldOption(field: string): unknown {
  return html`<option value="${labelOf(field)}" data-field="${field}"></option>`;
}

/** Offers the fields of a type for the rules of a list; each type is asked for once. */
export async function _lrEnsureFields(entityType: string, listId: string): Promise<void> {
  _lrFieldsCache[entityType] ??= ask(listFields, { entityType }).then((answer) => (answer.ok ? answer.fields : []));
  const fields = await _lrFieldsCache[entityType];
  const offered = document.getElementById(`lrFieldsDatalist_${listId}`);
  if (offered && _lrState[listId]?.entityType === entityType) offered.innerHTML = html`${fields.map(_lrFieldOption)}`.text;
}

/** Changes the rules beside what was typed, and draws them anew. */
function change({ listId, listType }: ListPlaced, edit: (state: EditedRules) => void = () => {}): void {
  _lrCollect(listId);
  const state = _lrState[listId];
  if (!state) return;
  edit(state);
  _lrRender({ listId, listType });
  void _lrEnsureFields(state.entityType, listId);
}

export function _lrSetOperator(listId: string, listType: string): void {
  change({ listId, listType });
}

export function _lrSetType(listId: string, listType: string, entityType: string): void {
  change({ listId, listType }, (state) => (state.entityType = entityType));
}

export function _lrSetMatch(listId: string, match: string): void {
  const state = _lrState[listId];
  if (state) state.match = match === 'any' ? 'any' : 'all';
}

export function _lrAddRow(listId: string, listType: string): void {
  change({ listId, listType }, ({ conds }) => conds.push({}));
  document.getElementById(`lrF_${listId}_${(_lrState[listId]?.conds.length ?? 1) - 1}`)?.focus();
}

export function _lrDropRow(listId: string, listType: string, at: number): void {
  change({ listId, listType }, ({ conds }) => conds.splice(at, 1));
}
