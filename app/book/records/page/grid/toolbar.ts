import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { _etRenderRelChip } from '../filters/related-chip.ts';
import { activeFilters, filterLabel } from '../filters/active.ts';
import { drawQuickFilters } from '../filters/quick-filters.ts';
import { isOnMap, selectionActions } from '../bulk/actions.ts';
import { pullNow } from '../lists/head.ts';
import { _edtDefByType, wordFor } from '../types.ts';
import { _etUpdateSelBar, countHidden } from './selection.ts';
import { _entityRows, type GridOptions } from './state.ts';

/** The parts of a built-in grid that other screens know: what clears its filters, its count, its quick filters. */
export const idsOf: { readonly [type: string]: { clear: string; count?: string; chips?: string } } = {
  company: { clear: 'companyClearFiltersBtn', count: 'companyCount', chips: 'companyTypeChips' },
  contact: { clear: 'contactClearFiltersBtn' },
  opportunity: { clear: 'oppClearFiltersBtn' },
};

/** Rows are narrowed to those of a record of the user's own types. */
const hasOwnTypes = (): boolean => Object.keys(_edtDefByType).length > 0;

/** Counts the rows that show: a related record may leave few of those that the caller gave. */
function countOf({ type, rows, loadingMessage = 'Loading…' }: GridOptions): string {
  const count = _entityRows[type]?.length ?? 0;
  return rows ? `${count.toLocaleString('en-US')} ${wordFor(type, count)}` : loadingMessage;
}

function filterSummary({ type, colFilters = {} }: GridOptions): Html {
  const active = activeFilters(colFilters);
  const words = counted(active.length, 'filter');
  const title = active.map((field) => filterLabel(field, colFilters[field])).join(' · ');
  const clear = button({
    label: 'Clear filters',
    press: call('_etClearFilters', type),
    more: { id: idsOf[type]?.clear, class: active.length ? 'btn clear on' : 'btn clear quiet' },
  });
  return html`${active.length > 0 && html`<span class="muted" title="${title}">${words}</span>`}${clear}`;
}

function write(options: GridOptions): Html {
  const { type, tools, enableColFilters } = options;
  return html`<span class="idle">
      <span class="tools-own">${tools}</span><span${attributes({ id: idsOf[type]?.count, class: 'muted list-count', role: 'status' })}>${countOf(options)}</span>
      ${button({ label: 'Related to…', icon: 'link', kind: 'quiet', press: call('_etOpenRelFilter', type), more: { 'data-related': '', hidden: !hasOwnTypes() } })}
      ${type === 'company' && button({ label: 'Research', icon: 'sparkle', kind: 'quiet', press: call('_coRuns', element), more: { 'aria-haspopup': 'menu' } })}
      ${type === 'lead' && pullNow()}
      ${isOnMap(type) && button({ label: 'Map these', icon: 'map', kind: 'quiet', press: call('_etMapThese', type) })}
      ${button({ label: 'Duplicates', icon: 'merge', kind: 'quiet', press: call('_dupesOpen', type) })}
      ${button({ label: 'Import', icon: 'import', kind: 'quiet', press: call('_etImportInto', type) })}
      ${button({ label: 'Export', icon: 'download', kind: 'quiet', press: call('_etExportPick', type) })}
    </span>
    <span class="chosen">
      <span id="et-selcount-${type}" class="strong" role="status"></span>
      ${button({ label: 'Clear', kind: 'quiet', press: call('_etClearSelection', type) })}
      <span id="et-selactions-${type}" class="row">${selectionActions(type)}</span>
    </span>
    <span class="grow"></span>
    <span id="et-relchip-${type}"></span>
    <span class="filters-on">${enableColFilters && filterSummary(options)}</span>`;
}

/** What changes with every drawing; a search in the toolbar keeps what is typed. */
function refresh(toolbar: HTMLElement, options: GridOptions): void {
  const count = toolbar.querySelector('.list-count');
  const filters = toolbar.querySelector('.filters-on');
  if (count) count.textContent = countOf(options);
  const related = toolbar.querySelector<HTMLElement>('[data-related]');
  if (related) related.hidden = !hasOwnTypes();
  if (filters) rewrite(filters, html`${options.enableColFilters && filterSummary(options)}`);
}

export function drawToolbar(container: HTMLElement, options: GridOptions): void {
  const { type } = options;
  const toolbar = container.querySelector<HTMLElement>('.tools');
  if (!toolbar) return;
  if (toolbar.childElementCount) refresh(toolbar, options);
  else toolbar.innerHTML = write(options).text;
  drawQuickFilters(container, type);
  _etRenderRelChip(type);
  countHidden(type);
  _etUpdateSelBar(type);
}
