import { ask } from '#core/page/ask.ts';
import { on, wrap } from '#core/page/handlers.ts';
import { openMenu } from '#core/page/kit.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { isTableName } from '#core/shared/records.ts';
import { saveColumns } from '../../shared/column-routes.ts';
import type { Column } from '../../shared/columns.ts';
import { _columnConfigCache, _getColumnConfig } from '../grid/column-config.ts';
import { viewOf } from '../grid/views.ts';
import { drawAgain } from '../lists/list.ts';
import { moved } from './move.ts';

/** The heading that is being dragged. */
export let _etHdrDrag: { type: string; key: string } | null = null;

export function _etHdrDragStart(drag: DragEvent, type: string, key: string): void {
  _etHdrDrag = { type, key };
  drag.dataTransfer?.setData('text/plain', key);
  if (drag.dataTransfer) drag.dataTransfer.effectAllowed = 'move';
}

export function _etHdrDragOver(drag: DragEvent): void {
  if (!_etHdrDrag) return;
  drag.preventDefault();
  (drag.currentTarget as Element).classList.add('drop-here');
}

export function _etHdrDragLeave(drag: Event): void {
  (drag.currentTarget as Element).classList.remove('drop-here');
}

/** Saves all columns of a type and draws its grid with what the server kept. */
async function change(type: string, columns: Column[], failure: string): Promise<void> {
  // None means that they could not be read.
  if (!isTableName(type) || !columns.length) return;
  const answer = await ask(saveColumns, { type, columns });
  if (!answer.ok) return void showToast({ kind: 'error', title: failure, msg: answer.error });
  await _getColumnConfig(type, true);
  await drawAgain(type);
}

/** Takes over how another window arranged the columns: a change here writes all of them. */
async function follow(type: string): Promise<void> {
  const before = JSON.stringify(_columnConfigCache[type]?.columns);
  const { columns } = await _getColumnConfig(type, true);
  if (columns.length && JSON.stringify(columns) !== before) await drawAgain(type);
}

wrap('_zvDataApply', 'columns', (before) => (changed) => {
  before(changed);
  if (changed.has('entity_def') || changed.has('*')) Object.keys(_columnConfigCache).forEach((type) => void follow(type));
});

wrap('_fmNews', 'columns', (before) => (types) => {
  before(types);
  for (const type of types) if (viewOf(type)) void drawAgain(type);
});

export async function _etHdrDrop(drag: DragEvent, type: string, targetKey: string): Promise<void> {
  if (!_etHdrDrag) return;
  drag.preventDefault();
  _etHdrDragLeave(drag);
  const dragged = _etHdrDrag;
  _etHdrDrag = null;
  if (dragged.type !== type || dragged.key === targetKey) return;
  const { columns } = await _getColumnConfig(type, true);
  const [from, to] = [dragged.key, targetKey].map((key) => columns.findIndex((column) => column.key === key));
  if (from === undefined || to === undefined || from < 0 || to < 0) return;
  await change(type, moved(columns, from, to), 'Reorder failed');
}

export function _etHeaderContextMenu(press: MouseEvent, type: string, key: string): void {
  press.preventDefault();
  const heading = press.currentTarget as Element;
  // The menu key gives no place of a pointer.
  openMenu(press.clientX ? press : heading, [
    { label: 'Rename label…', icon: 'pencil', run: () => _etRenameCol(type, key) },
    { label: 'Hide column', icon: 'eyeoff', danger: true, run: () => _etHideCol(type, key) },
    'line',
    { label: 'Manage all columns…', icon: 'columns', run: () => on.openManageColumns(type) },
  ]);
}

export async function _etRenameCol(type: string, key: string): Promise<void> {
  const { columns } = await _getColumnConfig(type, true);
  const column = columns.find((one) => one.key === key);
  if (!column) return;
  const typed = (await _zvAskP(`New label for "${column.label}"`, column.label, { hint: `field: ${key}` }))?.trim();
  if (!typed || typed === column.label) return;
  // Another window may have arranged them while the name was typed.
  const { columns: now } = await _getColumnConfig(type, true);
  await change(
    type,
    now.map((one) => (one.key === key ? { ...one, label: typed } : one)),
    'Rename failed',
  );
}

/** The column comes back through the column manager. */
export async function _etHideCol(type: string, key: string): Promise<void> {
  const { columns } = await _getColumnConfig(type, true);
  await change(
    type,
    columns.map((one) => (one.key === key ? { ...one, visible: false } : one)),
    'Hide failed',
  );
}
