import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { customFields, definitionOf, destinations } from './destinations.ts';
import { find, upload } from './state.ts';

/** Lists the fields that a type takes from a sheet; those that a column goes to are marked. */
export function renderUploadColRef(type: string): void {
  const list = find('uploadColRef');
  if (!list) return;
  const { matchKey } = definitionOf(type);
  const taken = new Set(Object.values(upload._headerMapping));
  const own = new Set(customFields(type));
  const line = (field: string): Html =>
    html`<div role="listitem" class="${taken.has(field) ? '' : 'muted'}">
      <span class="cut grow" title="${field}">${labelOf(field)}</span>${field === matchKey && html`<span class="muted sm" title="A row whose ${labelOf(field).toLowerCase()} is on file changes that record, and adds none">tells who is on file</span>`}${own.has(field) && html`<span class="muted sm" title="You added it">custom</span>`}${taken.has(field) && icon('check', 'xs')}
    </div>`;
  rewrite(list, html`${destinations(type).map(line)}`);
}

export function drawFields(): void {
  renderUploadColRef(upload._uploadEntity);
}
