/**
 * Picking several rows of a mail list. The selection lies in `_inboxRowSel` and is checked against the list's data, not
 * against what is drawn: a long list draws only the rows in view.
 */
import { on } from '#core/page/handlers.ts';
import { inbox } from '../state.ts';
import { byId } from './frame.ts';

/** A list whose rows can be picked. A row is the ids of its messages, the one that heads it first. */
export interface Pickable {
  /** The row that a message heads, where the list has it. */
  rowOf(id: string): readonly string[] | undefined;
  /** The rows from one to another, in the list's order; all of them without ends. */
  between(ends?: readonly [string, string]): Promise<(readonly string[])[]>;
  /** Shows which rows are picked. */
  paint(): void;
}

let list: Pickable | undefined;
/** The row from which a range grows. */
let _inboxRowAnchor = '';
let _zvSelAnchor: { kind: string; idx: number } | undefined;

export const idsIn = (csv: string): string[] => csv.split(',').flatMap((id) => id.trim() || []);
export const isPicked = (id: string): boolean => Object.hasOwn(inbox._inboxRowSel, id);
export const pickedCount = (): number => Object.keys(inbox._inboxRowSel).length;

export function clearSelection(): void {
  inbox._inboxRowSel = {};
  _inboxRowAnchor = '';
  _inboxRowSelPaint();
}

/** Makes a list the one that rows are picked from. What was picked in another is let go. */
export function pickFrom(shown: Pickable | undefined): void {
  list = shown;
  clearSelection();
}

function setRows(rows: readonly (readonly string[] | undefined)[], picked: boolean): void {
  for (const ids of rows) {
    if (!ids?.[0]) continue;
    if (picked) inbox._inboxRowSel[ids[0]] = ids.join(',');
    else delete inbox._inboxRowSel[ids[0]];
  }
}

export function pickRows(ids: readonly string[], picked: boolean): void {
  setRows(
    ids.map((id) => list?.rowOf(id)),
    picked,
  );
  _inboxRowSelPaint();
}

/** Sets one row, or with `range` every row from the anchor to it. */
export async function pick(id: string, picked: boolean, range: boolean): Promise<void> {
  const [from, anchor] = [list, _inboxRowAnchor];
  _inboxRowAnchor = id;
  if (!from || !range || !anchor) return pickRows([id], picked);
  const rows = await from.between([anchor, id]);
  if (from === list) setRows(rows, picked);
  _inboxRowSelPaint();
}

export async function _inboxRowClick(press: MouseEvent | KeyboardEvent, id: string): Promise<void> {
  if (press.shiftKey) getSelection()?.removeAllRanges();
  if (press.shiftKey || press.metaKey || press.ctrlKey) return pick(id, press.shiftKey || !isPicked(id), press.shiftKey);
  // The row shows as open at once, its message when it has come. That is asked for before the rows are drawn.
  inbox._inboxOpenMsgId = id;
  const opened = on._inboxOpenMsg(id);
  clearSelection();
  _inboxRowAnchor = id;
  await opened;
}

/** A press on a card opens it, unless it landed on one of the card's own controls. */
export function _inboxCardOpen(press: MouseEvent, id: string): void {
  const control = (press.target as Element).closest('input, a, [onclick]');
  if (!control || control.hasAttribute('data-rowid')) void _inboxRowClick(press, id);
}

/** Drops the rows that the list no longer has, shows the others as picked, and counts them in the bar. */
export function _inboxRowSelPaint(): void {
  for (const id of Object.keys(inbox._inboxRowSel)) {
    const row = list?.rowOf(id);
    if (row) setRows([row], true);
    else delete inbox._inboxRowSel[id];
  }
  list?.paint();
  showCount(byId('inbFlatSelBar') ?? byId('inbSrchSelBar'), 'inbFlatSelN', pickedCount());
}

export function showCount(bar: HTMLElement | null, labelId: string, count: number): void {
  if (bar) bar.style.display = count ? 'flex' : 'none';
  const label = byId(labelId);
  if (label) label.textContent = `${count} selected`;
}

const boxesOf = (selector: string): HTMLInputElement[] => [
  ...document.querySelectorAll<HTMLInputElement>(`input[type=checkbox]${selector}`),
];
const rowIdOf = (box: Element): string => box.closest<HTMLElement>('[data-rowid]')?.dataset['rowid'] ?? '';

/** Takes the drawn boxes into the selection, for whoever has set them without a click. */
export function _inboxFlatToggleSel(): void {
  for (const box of boxesOf('[data-flatsel]')) setRows([list?.rowOf(rowIdOf(box))], box.checked);
  _inboxRowSelPaint();
}

/** Every message of the picked rows, each once, in the order of picking. */
export function _inboxFlatSelIds(): string[] {
  return [...new Set(Object.keys(inbox._inboxRowSel).flatMap((id) => list?.rowOf(id) ?? []))];
}

/** What a right-click on a row acts on: the whole selection when the row is one of several picked, else the row alone. */
export function _inboxCtxIds(id: string): string[] {
  return isPicked(id) && pickedCount() > 1 ? _inboxFlatSelIds() : [...(list?.rowOf(id) ?? [id])];
}

/** All, or None. */
export async function _zvSelSet(kind: 'data-flatsel' | 'data-thrsel', picked: boolean): Promise<void> {
  if (kind === 'data-thrsel') {
    for (const box of boxesOf('[data-thrsel]')) box.checked = picked;
    return on._inboxThrToggleSel();
  }
  if (!picked) return clearSelection();
  const from = list;
  const rows = (await from?.between()) ?? [];
  if (from === list) setRows(rows, true);
  _inboxRowSelPaint();
}

/** The threads list draws all its rows, so there a range is one of boxes. */
function tickThreads(box: HTMLInputElement, range: boolean, anchor: typeof _zvSelAnchor): void {
  const boxes = boxesOf('[data-thrsel]');
  const idx = boxes.indexOf(box);
  const from = range && anchor?.kind === 'data-thrsel' ? anchor.idx : idx;
  for (const other of boxes.slice(Math.min(from, idx), Math.max(from, idx) + 1)) other.checked = box.checked;
  _zvSelAnchor = { kind: 'data-thrsel', idx };
  on._inboxThrToggleSel();
}

document.addEventListener('click', ({ target: box, shiftKey }) => {
  if (!(box instanceof HTMLInputElement)) return;
  if (box.matches('[data-thrsel]')) tickThreads(box, shiftKey, _zvSelAnchor);
  else if (box.matches('[data-flatsel], .inbck')) {
    _zvSelAnchor = undefined;
    void pick(rowIdOf(box), box.checked, shiftKey);
  }
});

document.addEventListener('keydown', ({ key, target }) => {
  const isTyping = (target as Element).closest?.('input:not([type=checkbox]), textarea, [contenteditable], [popover], dialog');
  if (key === 'Escape' && !isTyping && pickedCount()) clearSelection();
});
