import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { _entityRelFilter } from '../grid/state.ts';

/** Says beside the grid which record its rows are related to. */
export function _etRenderRelChip(type: string): void {
  const place = document.getElementById(`et-relchip-${type}`);
  const related = _entityRelFilter[type];
  if (!place) return;
  rewrite(
    place,
    html`${related && html`<button type="button" class="chip on" title="Clear filter" onclick="${call('_etClearRelFilter', type)}">Related to: ${related.targetLabel} ${icon('close', 'xs')}</button>`}`,
  );
}
