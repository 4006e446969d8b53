import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { labelOf } from '../../shared/columns.ts';

/** Lists the fields that the open company or contact hides, each with the way to show it again. */
export function renderHiddenFieldsList(): void {
  const place = document.getElementById('hiddenFieldsList');
  if (!place) return;
  const hidden = [...(on._hiddenFields ?? [])];
  const chip = (field: string): unknown =>
    html`<span class="chip">${labelOf(field)}<button type="button" class="btn small" onclick="${call('_fmUnhide', field)}">show</button></span>`;
  place.innerHTML = html`${hidden.length ? hidden.map(chip) : html`<span class="muted">None hidden</span>`}`.text;
}

export async function _fmUnhide(field: string): Promise<void> {
  await on.unhideField(field);
  renderHiddenFieldsList();
}
