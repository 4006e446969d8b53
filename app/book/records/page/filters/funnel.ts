import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, icon, openFloat, openList, type RowsView } from '#core/page/kit.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { holds } from '#core/shared/searched.ts';
import { _cfDayOf, shownForm } from '../../shared/calendar-day.ts';
import { _etIsNumeric } from '../../shared/cell-order.ts';
import { _etRowVal, cellText, isTick, yesOrNo } from '../../shared/cell-value.ts';
import { _cfActive, _cfNorm, type ColumnFilter } from '../../shared/column-filter.ts';
import { labelOf } from '../../shared/columns.ts';
import { clockText } from '../../shared/time-of-day.ts';
import { numberText } from '../cells/cell.ts';
import { type ColumnKind, isFigure } from '../cells/column-kind.ts';
import { _entityFullRows, _entityRenderOpts, _entityRows } from '../grid/state.ts';
import { viewOf } from '../grid/views.ts';
import { pressOnEnter } from '../press-on-enter.ts';
import { isValueless, operators } from './operators.ts';

/** Stands for the empty cells among the values. */
const blank = '__etblank__';

interface Item {
  id: string;
  shown: string;
  count: number;
}
interface Funnel {
  type: string;
  field: string;
  items: Item[];
  /** Those that a search in the popover leaves. */
  found: Item[];
  view: RowsView<Item>;
  popover: HTMLElement;
  /** Whether the user ticked anything since it was opened. */
  isTicked: boolean;
}
let funnel: Funnel | undefined;

/** The rows that a column's values are listed from, whatever the filters say. */
export function _etSourceRows(type: string): AnyRecord[] {
  const own = _entityRenderOpts[type]?.source?.();
  if (own) return own;
  const all = _entityFullRows[type];
  return all?.length ? all : (_entityRows[type] ?? []);
}

/** A value as the column writes it. */
function shownAs(id: string, kind: ColumnKind): string {
  if (id === blank) return '(empty)';
  if (_cfDayOf(id)) return shownForm(id);
  if (isTick(id)) return yesOrNo(id === 'true');
  return isFigure(kind) && _etIsNumeric(id) ? numberText(id, kind) : clockText(id);
}

function itemsOf(type: string, field: string): Item[] {
  const counts = new Map<string, number>();
  const said = _entityRenderOpts[type]?.says?.[field];
  for (const row of _etSourceRows(type)) {
    const text = said?.(row) || cellText(_etRowVal(row, field)).trim();
    const value = text ? _cfDayOf(text) || text : blank;
    counts.set(value, (counts.get(value) ?? 0) + 1);
  }
  const kind = viewOf(type)?.columns.find(({ key }) => key === field)?.kind ?? 'text';
  const items = [...counts].map(([id, count]) => ({ id, count, shown: shownAs(id, kind) }));
  return items.sort(
    (a, b) => Number(b.id === blank) - Number(a.id === blank) || b.count - a.count || Number(a.id) - Number(b.id) || (a.id < b.id ? -1 : 1),
  );
}

function tickedAtFirst(items: readonly Item[], filter: ColumnFilter | undefined): Set<string> {
  if (typeof filter !== 'object' || !('vals' in filter)) return new Set(items.map(({ id }) => id));
  return new Set([...filter.vals, ...(filter.blanks ? [blank] : [])]);
}

function conditionHtml(type: string, field: string, filter: ColumnFilter | undefined): Html {
  const condition = _cfActive(filter) && !(typeof filter === 'object' && 'vals' in filter) ? _cfNorm(filter) : { op: 'contains', val: '' };
  const change = call('_etCfCondChanged', type, field);
  const choices = operators.map(
    ({ op, name }) => html`<option${attributes({ value: op, selected: op === condition.op })}>${name}</option>`,
  );
  const value = {
    id: 'etCfCondVal',
    value: condition.val,
    disabled: isValueless(condition.op),
    'aria-label': 'Value',
    placeholder: 'value',
    autocomplete: 'off',
    oninput: change,
  };
  return html`<div class="cf-condition"><select id="etCfOp" aria-label="Comparison" onchange="${change}">${choices}</select><input${attributes(value)} /></div>`;
}

function itemHtml({ shown, count }: Item): Html {
  return html`<span class="cf-item"><span class="cut">${shown}</span><span class="num muted">${count.toLocaleString('en-US')}</span></span>`;
}

function contentHtml(type: string, field: string, filter: ColumnFilter | undefined): Html {
  return html`${conditionHtml(type, field, filter)}
    <div class="cf-head">
      <label class="tick"><input type="checkbox" class="chk" id="etCfAll" aria-label="Select all" onclick="${call('_etCfAll')}" /></label>
      <label class="find-in">${icon('search', 's')}<input type="search" aria-label="Find a value" placeholder="Find a value" autocomplete="off" oninput="${call('_etCfSearch', element)}" /></label>
    </div>
    <div class="cf-values"></div>
    <footer>${button({ label: 'Cancel', press: call('_etColFilterClose') })}${button({ label: 'Apply', kind: 'primary', press: call('_etColFilterApply', type, field), more: { id: 'etCfApply' } })}</footer>`;
}

/** Opens the values and the condition of one column. */
export function _etOpenColFilter(press: Event, type: string, field: string): void {
  press.stopPropagation();
  _etColFilterClose();
  const heading = viewOf(type)?.container.querySelector(`th[data-column="${CSS.escape(field)}"]`) ?? (press.target as Element);
  const filter = _entityRenderOpts[type]?.colFilters?.[field];
  const items = itemsOf(type, field);
  const popover = openFloat(heading, {
    content: contentHtml(type, field, filter),
    label: `Filter ${labelOf(field)}`,
    closed: () => (funnel = undefined),
  });
  popover.id = 'etColFilterPop';
  pressOnEnter(popover, 'etCfApply');
  const place = popover.querySelector<HTMLElement>('.cf-values') as HTMLElement;
  const view = openList<Item>(place, {
    label: 'Values',
    rows: rowsFor(items),
    rowHeight: 28,
    ticked: tickedAtFirst(items, filter),
    empty: html`<span class="muted">No such value</span>`,
    write: (item, { ticked }) =>
      html`<span class="cf-row"><input type="checkbox" class="chk row-tick" tabindex="-1" ${ticked && 'checked'} />${itemHtml(item)}</span>`,
    selected: ticksChanged,
    open: ({ id }) => toggle(id),
  });
  funnel = { type, field, items, found: items, view, popover, isTicked: false };
  _etCfSyncAll();
}

function toggle(id: string): void {
  if (!funnel) return;
  const { selection } = funnel.view;
  if (!selection.delete(id)) selection.add(id);
  funnel.view.redraw();
  ticksChanged();
}

function ticksChanged(): void {
  if (funnel) funnel.isTicked = true;
  _etCfSyncAll();
}

function rowsFor(items: Item[]): { count: number; at(index: number): Item | undefined; key(item: Item): string } {
  return { count: items.length, at: (index) => items[index], key: ({ id }) => id };
}

export function _etColFilterClose(): void {
  document.getElementById('etColFilterPop')?.hidePopover();
}

/** Leaves the values that hold what is typed. */
export function _etCfSearch(input: Element): void {
  if (!funnel) return;
  const words = (input as HTMLInputElement).value.trim().toLowerCase();
  funnel.found = funnel.items.filter(({ id, shown }) => holds(`${shown} ${id === blank ? '' : id}`, words));
  funnel.view.show(rowsFor(funnel.found));
  _etCfSyncAll();
}

export function _etCfAll(): void {
  funnel?.view.toggleAll();
}

/** The box over the values says whether all, some or none of them are ticked. */
export function _etCfSyncAll(): void {
  const box = document.querySelector<HTMLInputElement>('#etCfAll');
  if (!box || !funnel) return;
  const { found, view } = funnel;
  const ticked = found.filter(({ id }) => view.selection.has(id)).length;
  box.checked = ticked > 0 && ticked === found.length;
  box.indeterminate = ticked > 0 && ticked < found.length;
  box.classList.toggle('part', box.indeterminate);
}

/** Filters the column by the ticked values, or by all that a search found; by none when all are ticked. */
export function _etColFilterApply(type: string, field: string): void {
  if (!funnel) return;
  const { items, found, view, isTicked } = funnel;
  const ticked = (isTicked ? items.filter(({ id }) => view.selection.has(id)) : found).map(({ id }) => id);
  _etColFilterClose();
  // A condition has taken effect as it was typed.
  if (!isTicked && (!found.length || found.length === items.length)) return;
  const isWhole = ticked.length === items.length;
  _entityRenderOpts[type]?.onColFilterChange?.(
    field,
    isWhole ? null : { vals: ticked.filter((value) => value !== blank), blanks: ticked.includes(blank) },
  );
}

/** The condition takes effect as it is typed. */
export function _etCfCondChanged(type: string, field: string): void {
  const op = document.querySelector<HTMLSelectElement>('#etCfOp')?.value ?? 'contains';
  const value = document.querySelector<HTMLInputElement>('#etCfCondVal');
  const valueless = isValueless(op);
  if (value) value.disabled = valueless;
  const val = valueless ? '' : (value?.value ?? '');
  _entityRenderOpts[type]?.onColFilterChange?.(field, op === 'contains' && !val ? null : { op, val });
}
