import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton, openFloat } from '#core/page/kit.ts';
import type { SavedView } from '../../shared/saved-view.ts';
import { labelOf } from '../../shared/columns.ts';
import { filterWords } from '../filters/operators.ts';
import { _columnConfigCache } from '../grid/column-config.ts';
import { _svCache, _svLoad, _svTypeLabel } from './view-cache.ts';

/** The menu of saved views that is open, and whose it is. */
export let _svDrop: { element: HTMLElement; type: string } | null = null;

/** As the list has it, where the user gave a column a name of their own. */
function headingOf(type: string, field: string): string {
  return _columnConfigCache[type]?.columns.find(({ key }) => key === field)?.label ?? labelOf(field);
}

function viewHtml(view: SavedView): Html {
  const { id, name, colFilters, entityType } = view;
  const rules = Object.entries(colFilters)
    .map(([field, filter]) => filterWords(headingOf(entityType, field), filter))
    .join(' · ');
  const enroll =
    entityType === 'contact' && iconButton({ label: 'Enroll in a sequence', icon: 'steps', small: true, press: call('_svEnroll', id) });
  return html`<li>
    <button type="button" class="saved-view" title="${rules}" onclick="${call('_svPick', id)}"><span class="cut">${name}</span><span class="muted sm cut">${rules}</span></button>
    ${enroll}${iconButton({ label: `Delete ${name}`, icon: 'trash', small: true, press: call('_svDelete', id) })}
  </li>`;
}

function menuHtml(type: string): Html {
  const views = _svCache.filter(({ entityType }) => entityType === type);
  return html`<h3>Saved views of ${_svTypeLabel(type)}</h3>
    <ul class="saved-views">${views.length ? views.map(viewHtml) : html`<li class="muted">Filter the list, then keep it here under a name.</li>`}</ul>
    <form class="view-name" onsubmit="${call('_svSubmit', event, type)}">
      <input id="_svNameInput" aria-label="Name of the view" placeholder="Name these filters" autocomplete="off" />
      ${button({ label: 'Save', small: true, kind: 'line', more: { type: 'submit' } })}
    </form>`;
}

/** Opens the saved views of a grid under their button. */
export async function _svOpenMenu(type: string): Promise<void> {
  closeViewsMenu();
  await _svLoad();
  const anchor = document.querySelector(`[data-views="${CSS.escape(type)}"]`);
  if (!anchor) return;
  const element = openFloat(anchor, { content: menuHtml(type), label: 'Saved views', closed: () => (_svDrop = null) });
  element.classList.add('views-menu');
  _svDrop = { element, type };
}

/** Shows the menu of a type anew, where one is open. */
export function _svRebuildMenu(type: string): void {
  if (_svDrop?.type === type) _svDrop.element.innerHTML = menuHtml(type).text;
}

export function closeViewsMenu(): void {
  _svDrop?.element.hidePopover();
}

export function _svPick(id: string): void {
  const view = _svCache.find((one) => one.id === id);
  closeViewsMenu();
  if (view) void on._svApply(view);
}

/** Enter in the name saves. */
export function _svSubmit(submitted: Event, type: string): void {
  submitted.preventDefault();
  void on._svSaveCurrent(type);
}
