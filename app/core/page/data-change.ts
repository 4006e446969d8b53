import { on } from './handlers.ts';
import { isNews, refreshPanel } from './panels.ts';

const pending = new Set<string>();
let timer: ReturnType<typeof setTimeout> | undefined;

/** Gathers changes into one redraw, which waits while the user is in the middle of something. */
export function _zvDataChanged(tables: Record<string, number> = {}): void {
  for (const table of Object.keys(tables)) pending.add(table);
  timer ??= setTimeout(applyPending, 900);
}

function applyPending(): void {
  timer = undefined;
  if (!pending.size) return;
  if (!on._zvDataBusy()) return _zvDataRefreshNow();
  on._zvDataNote(isNews(pending));
  timer = setTimeout(applyPending, 3000);
}

/** Shows what is new at once, as the user asked for it. */
export function _zvDataRefreshNow(): void {
  const changed = new Set(pending);
  pending.clear();
  on._zvDataApply(changed);
  on._zvDataNote(false);
}

/** True while a redraw would take something out of the user's hands: typing, a choice in a dialog or menu, a drag. */
export function _zvDataBusy(): boolean {
  const typing = document.activeElement?.closest<HTMLInputElement>(
    '#pages :is(input:not([type=checkbox], [type=radio]), textarea, select, [contenteditable])',
  );
  // A record's cards are drawn anew around what has the focus: a field there in which nothing stands holds nothing up.
  const isIdle = typing?.value === '' && typing.closest('.card[data-edkey]');
  return Boolean(typing && !isIdle) || document.querySelector('dialog:modal, [popover=auto]:popover-open, .editing, .dragging') !== null;
}

export function _zvDataNote(shown: boolean): void {
  const note = document.getElementById('dataNote');
  if (note) note.hidden = !shown;
}

/** Redraws the page that shows from fresh reads; features redraw their own parts by wrapping this. */
export function _zvDataApply(changed: Set<string>): void {
  void refreshPanel(changed);
}
