import { call, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { openFloat, row } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import type { RecordHit } from '#book/search/shared/record-search.ts';
import { joinOpen } from './link-to-open.ts';
import { newLinkedRows } from './new-linked.ts';
import { pausedSearch } from './paused-search.ts';
import { recordOnPage } from './state.ts';

const search = pausedSearch(200);

/** Shows the search for a record to link to the open one, or hides it. */
export function _customEntityLinkOpen(pressed?: Element): void {
  const open = document.getElementById('customEntityLinkSearch');
  if (open) return open.closest<HTMLElement>('[popover]')?.hidePopover();
  const input = {
    type: 'search',
    id: 'customEntityLinkInput',
    placeholder: 'Find a record to link',
    'aria-label': 'Find a record to link',
    autocomplete: 'off',
    oninput: call('_customEntityLinkSearchInput', value),
  };
  const content = html`<div id="customEntityLinkSearch"><div class="field"><input${attributes(input)} /></div><div id="customEntityLinkResults" role="status" hidden></div></div>`;
  const made = openFloat(pressed ?? { clientX: innerWidth / 2 - 160, clientY: 120 }, { label: 'Link a record', content });
  made.addEventListener('keydown', takeFirst);
}

/** Enter links the first record found, once the answer is the one to what was typed; a new one is only made by its own line. */
function takeFirst({ key, target }: KeyboardEvent): void {
  if (key !== 'Enter' || !(target instanceof HTMLInputElement)) return;
  document.querySelector<HTMLElement>('#customEntityLinkResults[aria-busy=false] .can-press:not(.new) > button')?.click();
}

function hit({ id, entityLabel, name, sub }: RecordHit): Html {
  return row({
    title: html`<span class="cut">${name}</span>`,
    detail: [entityLabel, sub].filter(Boolean).join(' · '),
    press: call('_customEntityLinkSelect', id, name),
  });
}

export function _customEntityLinkSearchInput(text: string): void {
  const name = text.trim();
  search(
    document.getElementById('customEntityLinkResults'),
    { q: name, exclude: recordOnPage()?.id ?? '' },
    (found) => html`${found.length ? found.map(hit) : html`<p class="hint">No results</p>`}${newLinkedRows(name)}`,
  );
}

export async function _customEntityLinkSelect(id: string, name: string): Promise<void> {
  const isLinked = await joinOpen(id);
  document.getElementById('customEntityLinkSearch')?.closest<HTMLElement>('[popover]')?.hidePopover();
  if (!isLinked) return void showToast({ kind: 'error', title: 'Link failed' });
  showToast({ kind: 'success', title: `Linked to ${name}` });
  await on._customEntityLoadRelated();
}
