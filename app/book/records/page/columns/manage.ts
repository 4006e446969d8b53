import { agree } from '#core/page/agree.ts';
import { ask } from '#core/page/ask.ts';
import { call, checked, element, event } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, icon, openDialog, placeNote, wayOf } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName } from '#core/shared/records.ts';
import { columnConfig, resetColumns, saveColumns } from '../../shared/column-routes.ts';
import type { Column } from '../../shared/columns.ts';
import { _invalidateColumnCache } from '../grid/column-config.ts';
import { _entityRenderOpts } from '../grid/state.ts';
import { drawAgain } from '../lists/list.ts';
import { listLabel } from '../types.ts';
import { moved } from './move.ts';

/** The columns as the user arranges them; nothing is saved before they say so. */
export let _manageColumnsState: { type: string; columns: Column[] } = { type: '', columns: [] };
/** The row that is being dragged, or -1. */
export let _mcDragIdx = -1;

function rowHtml({ key, label, visible }: Column, at: number, { length }: readonly Column[]): Html {
  return html`<li draggable="true" data-at="${at}" ondragstart="${call('_mcDragStart', event, at)}" ondragover="${call('_mcDragOver', event)}"
    ondragleave="${call('_mcDragLeave', event)}" ondrop="${call('_mcDrop', event, at)}" onkeydown="${call('_mcKey', event, at)}">
    ${icon('grip', 's')}
    <label class="tick grow" title="${key}"><input type="checkbox" class="chk" aria-description="${placeNote(at, length)}" ${visible && 'checked'} onchange="${call('_mcShow', at, checked)}" /><span class="cut">${label || key}</span></label>
  </li>`;
}

function draw(): void {
  const list = document.getElementById('manageColumnsList');
  if (list) list.innerHTML = html`${_manageColumnsState.columns.map(rowHtml)}`.text;
}

function showError(text = ''): void {
  const line = document.getElementById('manageColumnsError');
  if (!line) return;
  line.textContent = text;
  line.hidden = !text;
}

/** Opens the columns of a type's grid, to be shown, hidden and put in order. */
export async function openManageColumns(type: string): Promise<void> {
  if (!isTableName(type)) return;
  const answer = await ask(columnConfig, { type });
  // An empty list would be saved over theirs.
  if (!answer.ok) return void showToast({ kind: 'error', title: 'The columns could not be read', msg: answer.error });
  _manageColumnsState = { type, columns: answer.columns.map((column) => ({ ...column })) };
  openDialog({
    id: 'manageColumnsModal',
    title: `Columns of ${listLabel(type)}`,
    width: 480,
    body: html`<p id="manageColumnsSubtitle" class="muted">Fields & listing columns for ${listLabel(type)}</p>
      <p id="manageColumnsError" class="late" role="alert" hidden></p>
      <ul id="manageColumnsList" class="column-list" aria-label="Columns, in order. Alt with the arrow keys moves one.">${_manageColumnsState.columns.map(rowHtml)}</ul>`,
    actions: [
      button({ label: 'Reset to defaults', kind: 'quiet', press: call('_resetColumnsToDefault') }),
      html`<span class="grow"></span>`,
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Apply', kind: 'primary', press: call('applyManageColumns') }),
    ],
  });
}

export function closeManageColumns(): void {
  document.querySelector<HTMLDialogElement>('#manageColumnsModal')?.close();
}

export function _mcShow(at: number, visible: boolean): void {
  const column = _manageColumnsState.columns[at];
  if (column) column.visible = visible;
}

export function _mcDragStart(drag: DragEvent, at: number): void {
  _mcDragIdx = at;
  drag.dataTransfer?.setData('text/plain', String(at));
}

export function _mcDragOver(drag: DragEvent): void {
  drag.preventDefault();
  (drag.currentTarget as Element).classList.add('drop-here');
}

export function _mcDragLeave(drag: Event): void {
  (drag.currentTarget as Element).classList.remove('drop-here');
}

function move(from: number, to: number): void {
  _manageColumnsState.columns = moved(_manageColumnsState.columns, from, to);
  draw();
}

export function _mcDrop(drop: Event, targetIdx: number): void {
  drop.preventDefault();
  _mcDragLeave(drop);
  const from = _mcDragIdx;
  _mcDragIdx = -1;
  if (from >= 0 && from !== targetIdx) move(from, targetIdx);
}

/** Alt with an arrow moves a column by keyboard. */
export function _mcKey(press: KeyboardEvent, at: number): void {
  const step = wayOf(press);
  if (!step || !_manageColumnsState.columns[at + step]) return;
  press.preventDefault();
  move(at, at + step);
  document.querySelector<HTMLElement>(`#manageColumnsList [data-at="${at + step}"] input`)?.focus();
}

export async function applyManageColumns(): Promise<void> {
  const { type, columns } = _manageColumnsState;
  showError();
  const answer = isTableName(type) ? await ask(saveColumns, { type, columns }) : undefined;
  if (!answer?.ok) return showError(`✗ ${answer?.error || 'The columns could not be saved.'}`);
  showToast({ kind: 'success', title: 'Columns saved' });
  closeManageColumns();
  await drawAnew(type);
}

async function drawAnew(type: string): Promise<void> {
  _invalidateColumnCache(type);
  if (_entityRenderOpts[type]) await drawAgain(type);
}

export async function _resetColumnsToDefault(): Promise<void> {
  const { type } = _manageColumnsState;
  if (!isTableName(type) || !(await agree('Reset columns to defaults? This wipes your saved configuration for this entity type.', 'Reset')))
    return;
  const answer = await ask(resetColumns, { type });
  if (!answer.ok) return void showToast({ kind: 'error', title: 'Reset failed', msg: answer.error });
  _manageColumnsState.columns = answer.columns;
  draw();
  showToast({ kind: 'success', title: 'Reset to defaults' });
  // Whoever cancels now has reset them all the same.
  await drawAnew(type);
}
