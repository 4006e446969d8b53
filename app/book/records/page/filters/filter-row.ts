import { call, element, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { counted } from '#core/shared/counted.ts';
import { _cfActive, _cfNorm, type ColumnFilter, type ColumnFilters } from '../../shared/column-filter.ts';
import { isFigure, type ColumnKind } from '../cells/column-kind.ts';
import { _entityRenderOpts } from '../grid/state.ts';
import { isValueless, operators, signOf } from './operators.ts';

const typingPauseMs = 800;
const timers = new Map<HTMLInputElement, ReturnType<typeof setTimeout>>();

/** The line under a heading: how the column is compared, and with what. */
export function filterControls(type: string, field: string, label: string, kind: ColumnKind): Html {
  const usual = isFigure(kind) ? 'gte' : 'contains';
  const own = { 'data-type': type, 'data-field': field };
  const change = call('_etColFire', element, true);
  const select = { ...own, class: 'et-col-op', 'aria-label': `How ${label} is compared`, onchange: change };
  const input = {
    ...own,
    class: 'et-col-filter',
    placeholder: 'filter…',
    'aria-label': `Filter ${label}`,
    autocomplete: 'off',
    spellcheck: 'false',
    onfocus: call('_etApproach', type, field),
    oninput: call('_etColFire', element, false),
    onkeydown: call('_etColKey', event),
  };
  const choices = operators.map(({ op, name }) => html`<option${attributes({ value: op, selected: op === usual })}>${name}</option>`);
  return html`<label class="condition"><input${attributes(input)} />
    <span class="op"><span aria-hidden="true">${signOf(usual)}</span><select${attributes(select)}>${choices}</select></span></label>`;
}

interface Controls {
  select: HTMLSelectElement | null;
  input: HTMLInputElement;
}

function controlsOf(within: Element): Controls | undefined {
  const cell = within.closest('td');
  const input = cell?.querySelector<HTMLInputElement>('.et-col-filter');
  return input ? { select: cell!.querySelector<HTMLSelectElement>('.et-col-op'), input } : undefined;
}

/** Shows whether the column is filtered and what can be typed. */
function paint({ select, input }: Controls, active: boolean, placeholder = 'filter…'): void {
  const op = select?.value ?? 'contains';
  const valueless = isValueless(op);
  if (select?.previousElementSibling) select.previousElementSibling.textContent = signOf(op);
  input.disabled = valueless;
  input.placeholder = valueless ? '—' : placeholder;
  input.closest('.condition')?.classList.toggle('on', active);
}

/** A control of the filter row changed: at once, or when the user has paused. */
export function _etColFire(control: Element, immediate?: boolean): void {
  const controls = controlsOf(control);
  if (!controls) return;
  const { select, input } = controls;
  const { type = '', field = '' } = input.dataset;
  const op = select?.value ?? 'contains';
  const filter = { op, val: isValueless(op) ? '' : input.value };
  const active = _cfActive(filter);
  paint(controls, active);
  const options = _entityRenderOpts[type];
  const fire = (): void => {
    timers.delete(input);
    options?.onColFilterChange?.(field, active ? filter : null);
  };
  clearTimeout(timers.get(input));
  if (immediate) fire();
  else timers.set(input, setTimeout(fire, typingPauseMs));
}

/** Enter filters at once, Escape goes to the rows. The keys of the whole app work here too. */
export function _etColKey(press: KeyboardEvent): void {
  const input = press.currentTarget as HTMLInputElement;
  if (press.key === 'Enter') _etColFire(input, true);
  else if (press.key === 'Escape') input.closest<HTMLElement>('[role=grid]')?.focus();
  if (!press.ctrlKey && !press.metaKey && !press.altKey) press.stopPropagation();
}

/** Compares as the column's filters do at first. */
function compareAsUsual(select: HTMLSelectElement): void {
  select.selectedIndex = [...select.options].findIndex(({ defaultSelected }) => defaultSelected);
}

function syncOne(controls: Controls, filter: ColumnFilter | undefined): void {
  const { select, input } = controls;
  if (timers.has(input)) return;
  const list = typeof filter === 'object' && 'vals' in filter ? filter : undefined;
  const condition = filter !== undefined && !list && _cfActive(filter) ? _cfNorm(filter) : undefined;
  if (select && condition) select.value = condition.op;
  else if (select && isValueless(select.value)) compareAsUsual(select);
  if (document.activeElement !== input) input.value = condition?.val ?? '';
  const count = list ? list.vals.length + Number(Boolean(list.blanks)) : 0;
  paint(controls, _cfActive(filter), list && counted(count, 'value'));
}

/** Brings the row back to how it began; what was typed last filters nothing any more. */
export function emptyFilterRow(type: string): void {
  for (const input of document.querySelectorAll<HTMLInputElement>(`.et-col-filter[data-type="${CSS.escape(type)}"]`)) {
    clearTimeout(timers.get(input));
    timers.delete(input);
    input.value = '';
    const select = controlsOf(input)?.select;
    if (select) compareAsUsual(select);
  }
}

/** Brings the row in line with filters that were set elsewhere; what the user is typing stays. */
export function syncFilterRow(place: HTMLElement, filters: ColumnFilters = {}): void {
  for (const input of place.querySelectorAll<HTMLInputElement>('.filter .et-col-filter')) {
    const controls = controlsOf(input);
    if (controls) syncOne(controls, filters[input.dataset['field'] ?? '']);
  }
}
