import { call, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { empty, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { RecordHit } from '#book/search/shared/record-search.ts';
import { wordFor } from '../types.ts';
import { joinOpen } from './link-to-open.ts';
import { newLinkedRows } from './new-linked.ts';
import { pausedSearch } from './paused-search.ts';
import { recordOnPage } from './state.ts';

const search = pausedSearch(220);

/** A line to find a record of one type by, and link it. */
export function drillSearch(targetType: string): Html {
  const words = `Find ${wordFor(targetType, 2)} to link`;
  const input = {
    type: 'search',
    placeholder: words,
    'aria-label': words,
    autocomplete: 'off',
    oninput: call('_ceDrillSearchInput', targetType, value),
  };
  return html`<div class="field find-line"><input${attributes(input)} /></div><div id="ceDrillResults_${targetType}" role="status" hidden></div>`;
}

function hit(targetType: string, { id, name, sub }: RecordHit): Html {
  return row({
    title: html`<span class="cut">${name}${sub && ` — ${sub}`}</span>`,
    press: call('_ceDrillLinkSelect', targetType, id),
    detail: '',
  });
}

export function _ceDrillSearchInput(targetType: string, text: string): void {
  const query = { q: text.trim(), type: targetType, exclude: recordOnPage()?.id ?? '' };
  search(document.getElementById(`ceDrillResults_${targetType}`), query, (all) => {
    const found = all.filter(({ entityType }) => entityType === targetType);
    return html`${found.length ? found.map((one) => hit(targetType, one)) : empty({ text: 'No matches' })}${newLinkedRows(query.q, [targetType])}`;
  });
}

export async function _ceDrillLinkSelect(targetType: string, id: string): Promise<void> {
  const isLinked = await joinOpen(id);
  showToast(isLinked ? { kind: 'success', title: 'Linked' } : { kind: 'error', title: 'Link failed' });
  if (!isLinked) return;
  // What is typed outlives a redraw of its card.
  const results = document.getElementById(`ceDrillResults_${targetType}`);
  const line = results?.previousElementSibling?.querySelector('input');
  if (line) line.value = '';
  _ceDrillSearchInput(targetType, '');
  await on._customEntityLoadRelated();
}
