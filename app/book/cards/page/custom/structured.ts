import { call, element, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit.ts';
import { offerUndo } from '#core/page/way-back.ts';
import { normalizeUrl } from '#book/records/shared/web-address.ts';
import type { Block } from '../../shared/custom-card.ts';
import { openRecord } from './registry.ts';
import { listUnderWay, storeValue } from './save.ts';

export interface Item {
  t: string;
  done: boolean;
}
export interface Link {
  url: string;
  label: string;
}
/** Which block of which record a control belongs to: the arguments that follow the control in every handler. */
export type Place = readonly [cardId: string, blockId: string, type: string, id: string, key: string];

/** A list, also where it is held as JSON text; each change gets a copy of its own. */
function listOf(raw: unknown): unknown[] {
  if (typeof raw === 'string' && raw.trimStart().startsWith('[')) {
    try {
      return listOf(JSON.parse(raw));
    } catch {
      return [];
    }
  }
  return Array.isArray(raw) ? structuredClone(raw) : [];
}
const objects = (raw: unknown): { [field: string]: unknown }[] =>
  listOf(raw).filter((one) => typeof one === 'object' && one !== null) as { [field: string]: unknown }[];
const text = (value: unknown): string => (value === undefined || value === null ? '' : String(value));

export const _ccClItems = (raw: unknown): Item[] => objects(raw).map(({ t, done }) => ({ t: text(t), done: done === true }));
export const _ccLkItems = (raw: unknown): Link[] => objects(raw).map(({ url, label }) => ({ url: text(url), label: text(label) }));
export const _ccTbRows = (raw: unknown): unknown[] => listOf(raw);
/** One that shows a table from another card has its columns among the options of the field. */
export const _ccTbCols = ({ columns, options }: Block): string[] => [columns, options].find((names) => names?.length) ?? ['Name', 'Value'];
/** An address that can be followed, as it was given: not every page has a `www` or speaks `https`. */
export function _ccLkNorm(typed: string): string {
  const url = typed.trim();
  return normalizeUrl(url) && (/^https?:/i.test(url) ? url : `https://${url}`);
}

/** Changes the list that a field of the open record holds, and stores it whole. */
function change<List extends unknown[]>(
  [cardId, , type, id, key]: Place,
  read: (raw: unknown) => List,
  edit: (list: List) => boolean | void,
  redraws = true,
): void {
  const open = openRecord(type, id);
  if (!open) return;
  const before = listUnderWay(type, id, key) ?? (open.record[key] || []);
  const list = read(before);
  if (edit(list) === false) return;
  open.record[key] = list;
  void storeValue(type, id, key, list, Array.isArray(before) ? before : undefined);
  if (redraws) void on._zvCardRefresh([cardId]);
}

/** Takes an entry out of such a list, with a press that brings it back, from another page too. */
function takeOut<Entry>(title: string, place: Place, read: (raw: unknown) => Entry[], whereIn: (list: Entry[]) => number): void {
  let at = -1;
  let taken: Entry[] = [];
  change(place, read, (list) => {
    at = whereIn(list);
    taken = at < 0 ? [] : list.splice(at, 1);
    return taken.length > 0;
  });
  if (!taken.length) return;
  offerUndo({ kind: 'info', title }, async () => {
    const [, , type, id] = place;
    if (!openRecord(type, id)) await on._openEntityPage(type, id);
    change(place, read, (list) => void list.splice(at, 0, ...taken));
  });
}

const doneOf = (items: readonly Item[]): string => `${items.filter(({ done }) => done).length} / ${items.length} done`;

export function _ccChecklistControl(_block: Block, raw: unknown, ...rest: [...Place, boolean]): Html {
  const [cardId, blockId, type, id, key, editing] = rest;
  const items = _ccClItems(raw);
  const line = (item: Item, at: number): Html => html`<div class="cc-item">
    <label class="tick${item.done ? ' cc-done' : ''}"><input type="checkbox" class="chk" ${item.done && 'checked'} onchange="${call('_ccClToggle', element, cardId, blockId, type, id, key, at)}" /><span>${item.t}</span></label>
    ${editing && iconButton({ label: 'Remove item', icon: 'close', small: true, press: call('_ccClRemove', element, cardId, blockId, type, id, key, at) })}
  </div>`;
  const add = html`<div class="cc-add"><input placeholder="Add item..." aria-label="New item" onkeydown="${call('_ccEnter', event)}" />
    ${button({ label: 'Add', small: true, press: call('_ccClAdd', element, cardId, blockId, type, id, key) })}</div>`;
  return html`${items.length > 0 && html`<span class="muted num">${doneOf(items)}</span>`}${items.map(line)}${!items.length && !editing && '—'}${editing && add}`;
}

/** Enter in an input adds what stands in it. */
export function _ccEnter(press: KeyboardEvent): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  (press.target as Element).parentElement?.querySelector('button')?.click();
}

/** The last input of the line in which a new item or link is typed. */
function typedIn(control: Element): HTMLInputElement | undefined {
  return control instanceof HTMLInputElement ? control : [...(control.parentElement?.querySelectorAll('input') ?? [])].at(-1);
}

/** Where the item of a control stands: news of others may be in the record already that its card doesn't show yet. */
function placeOf(control: Element, items: readonly Item[], at: number): number {
  const seen = control.closest('.cc-item')?.querySelector('.tick span')?.textContent ?? items[at]?.t;
  return items[at]?.t === seen ? at : items.findIndex(({ t }) => t === seen);
}

export function _ccClToggle(box: HTMLInputElement, ...rest: [...Place, number]): void {
  const at = rest[5];
  const place = rest.slice(0, 5) as unknown as Place;
  const tick = (items: Item[]): boolean => {
    const item = items[placeOf(box, items, at)];
    if (!item) return false;
    item.done = box.checked;
    box.closest('.cc-block')?.querySelector('.num')?.replaceChildren(doneOf(items));
    return true;
  };
  change(place, _ccClItems, tick, false);
  box.closest('.tick')?.classList.toggle('cc-done', box.checked);
}

export function _ccClAdd(control: Element, ...place: Place): void {
  const input = typedIn(control);
  const t = input?.value.trim();
  if (!t) return input?.focus();
  change(place, _ccClItems, (items) => void items.push({ t, done: false }));
}

export function _ccClRemove(control: Element, ...rest: [...Place, number]): void {
  takeOut('Item removed', rest.slice(0, 5) as unknown as Place, _ccClItems, (items) => placeOf(control, items, rest[5]));
}

export function linksControl(_block: Block, raw: unknown, ...rest: [...Place, boolean]): Html {
  const [cardId, blockId, type, id, key, editing] = rest;
  const links = _ccLkItems(raw);
  const line = ({ url, label }: Link, at: number): Html => html`<div class="cc-item">
    <a class="cut" href="${url}" target="_blank" rel="noopener noreferrer">${label || url}</a>
    ${editing && iconButton({ label: 'Remove link', icon: 'close', small: true, press: call('_ccLkRemove', element, cardId, blockId, type, id, key, at) })}
  </div>`;
  const add = html`<div class="cc-add"><input placeholder="Label" aria-label="Label" /><input placeholder="https://…" aria-label="Address" onkeydown="${call('_ccEnter', event)}" />
    ${button({ label: 'Add', small: true, press: call('_ccLkAdd', element, cardId, blockId, type, id, key) })}</div>`;
  return html`${links.map(line)}${!links.length && !editing && '—'}${editing && add}`;
}

export function _ccLkAdd(control: Element, ...place: Place): void {
  const input = typedIn(control);
  const url = _ccLkNorm(input?.value ?? '');
  if (!url) return input?.focus();
  const before = input?.previousElementSibling;
  const label = before instanceof HTMLInputElement ? before.value.trim() : '';
  change(place, _ccLkItems, (links) => void links.push({ url, label }));
}

export function _ccLkRemove(_control: Element, ...rest: [...Place, number]): void {
  takeOut('Link removed', rest.slice(0, 5) as unknown as Place, _ccLkItems, () => rest[5]);
}

export function _ccTableControl(block: Block, raw: unknown, ...rest: [...Place, boolean]): Html {
  const [cardId, blockId, type, id, key, editing] = rest;
  const [columns, rows] = [_ccTbCols(block), _ccTbRows(raw)];
  if (!rows.length && !editing) return html`—`;
  const cell = (row: unknown, at: number, column: number): Html => {
    const value = Array.isArray(row) ? text(row[column]) : '';
    if (!editing) return html`<td>${value || '—'}</td>`;
    return html`<td><input aria-label="${columns[column]}" value="${value}" onchange="${call('_ccTbCell', element, cardId, blockId, type, id, key, at, column)}" /></td>`;
  };
  const drop = (at: number): Html =>
    html`<td>${iconButton({ label: 'Remove row', icon: 'close', small: true, press: call('_ccTbRemoveRow', element, cardId, blockId, type, id, key, at) })}</td>`;
  const body = rows.map((row, at) => html`<tr>${columns.map((_name, column) => cell(row, at, column))}${editing && drop(at)}</tr>`);
  return html`<div class="cc-table"><table><thead><tr>${columns.map((name) => html`<th>${name}</th>`)}${editing && html`<th></th>`}</tr></thead><tbody>${body}</tbody></table></div>
    ${editing && button({ label: '+ Row', small: true, press: call('_ccTbAddRow', element, cardId, blockId, type, id, key) })}`;
}

export function _ccTbCell(input: HTMLInputElement | null, ...rest: [...Place, number, number]): void {
  const [at, column] = [rest[5], rest[6]];
  const write = (rows: unknown[]): void => {
    while (rows.length <= at) rows.push([]);
    const row = Array.isArray(rows[at]) ? (rows[at] as unknown[]) : [];
    while (row.length < column) row.push(null);
    row[column] = input?.value ?? '';
    rows[at] = row;
  };
  change(rest.slice(0, 5) as unknown as Place, _ccTbRows, write, false);
}

export function _ccTbAddRow(_control: Element, ...place: Place): void {
  change(place, _ccTbRows, (rows) => void rows.push([]));
}

export function _ccTbRemoveRow(_control: Element, ...rest: [...Place, number]): void {
  takeOut('Row removed', rest.slice(0, 5) as unknown as Place, _ccTbRows, () => rest[5]);
}
