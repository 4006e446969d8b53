import { _zvSplitOpen } from '../split/panes.ts';
import { _zvSplitZonesHide, _zvSplitZonesShow } from '../split/zones.ts';
import { isRecordPill, movePill, type Pill, pillOf, pills, _zvDockAdd, _zvDockRemove } from './shelf.ts';

/** The pill that is being dragged. */
let dragged = '';

export function _zvDockDragStart(event: DragEvent, id: string): void {
  dragged = id;
  event.dataTransfer?.setData('text/plain', id);
  if (event.dataTransfer) event.dataTransfer.effectAllowed = 'move';
  // A change of the page while a drag begins would end it.
  if (isRecordPill(id)) setTimeout(_zvSplitZonesShow);
}

export function _zvDockOver(event: DragEvent): void {
  if (dragged) event.preventDefault();
}

export function _zvDockDragEnd(): void {
  dragged = '';
  _zvSplitZonesHide();
}

export function _zvDockDrop(event: DragEvent, targetId: string): void {
  if (!dragged) return;
  event.preventDefault();
  event.stopPropagation();
  movePill(dragged, targetId);
}

async function openBeside(side: string, { id, label, icon, open, meta }: Pill): Promise<void> {
  if (!meta.split) return;
  _zvDockRemove(id);
  if (!(await _zvSplitOpen(side, meta.split.type, meta.split.id, label, icon))) _zvDockAdd(id, icon, label, open, meta);
}

/** The page of the dragged pill opens at the edge where it was dropped. */
export function _zvSplitZoneDrop(side: string): void {
  const pill = pillOf(dragged);
  _zvDockDragEnd();
  if (pill) void openBeside(side, pill);
}

/** Arrows with Shift move a pill along the shelf; with Control or Command they open its page at that edge. */
export function _zvDockKey(event: KeyboardEvent, id: string): void {
  const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
  const pill = pillOf(id);
  if (!step || !pill || event.altKey) return;
  const at = pills.indexOf(pill);
  if (event.ctrlKey || event.metaKey) void openBeside(step < 0 ? 'left' : 'right', pill);
  else if (!event.shiftKey) document.querySelector<HTMLElement>(`#zvDock [data-pill="${CSS.escape(pills[at + step]?.id ?? id)}"]`)?.focus();
  else if (pills[at + step]) movePill(id, pills[step < 0 ? at - 1 : at + 2]?.id);
  event.preventDefault();
}
