import { followDrag } from '#core/page/follow-drag.ts';
import { on } from '#core/page/handlers.ts';
import { counted } from '#core/shared/counted.ts';
import { _lmFits, _lmPos, _lmRect, _lmSetPos, heightOf, LM_COLS, peersOf, widthOf } from '../../shared/grid.ts';
import { _lmEnsurePages, isPlaced, type LayoutEntry } from '../../shared/layout.ts';
import { _lmEnsureXY, _lmSettleUp } from '../../shared/placing.ts';
import { resize } from '../arrange/edits.ts';
import { _sectionDefaultSize } from '../layout/labels.ts';
import { _lmAutoSave } from './autosave.ts';
import { _layoutMgrRender } from './manager.ts';
import { _layoutMgrState, _lmDragKey, _lmIdxByKey, type EditorState, entryOf, setDragged, taken } from './state.ts';

/** What is around the tiles: the grid's inset, and a row of 64 px with its gap. */
const inset = 8;
const rowPitch = 70;

function changed(): void {
  _layoutMgrRender();
  _lmAutoSave();
}

/** The cards below take the room that it leaves. */
function switchOff(layout: LayoutEntry[], entry: LayoutEntry): void {
  if (entry.type === 'group' || entry.type.startsWith('cc_')) layout.splice(layout.indexOf(entry), 1);
  else entry.enabled = false;
  const page = entry.page ?? '';
  const others = peersOf(layout, entry);
  _lmEnsureXY(others, page);
  _lmSettleUp(others, page);
}

/** The small buttons on a tile. */
export function _lmAct(press: Event, button: HTMLElement): void {
  press.stopPropagation();
  const { key = '', act } = button.dataset;
  const entry = entryOf(key);
  const { layout, activePage = '' } = _layoutMgrState ?? {};
  if (!entry || !layout) return;
  const [w, h] = [widthOf(entry.w), heightOf(entry.h)];
  // A card that only shows here as well stays on its own page.
  if (act === 'off' && entry.alsoPages?.includes(activePage) && entry.page !== activePage) return _lmToggleAlso(key, activePage);
  if (act === 'off') switchOff(layout, entry);
  else if (act === 'winc' || act === 'wdec')
    resize(peersOf(layout, entry), entry, { w: Math.max(1, Math.min(LM_COLS, w + (act === 'winc' ? 1 : -1))) });
  else resize(peersOf(layout, entry), entry, { h: Math.max(1, Math.min(Math.max(12, h), h + (act === 'hinc' ? 1 : -1))) });
  changed();
}

export function _lmDragStart(drag: DragEvent, key: string): void {
  drag.dataTransfer?.setData('text/plain', key);
  const { left, top } = (drag.currentTarget as Element).getBoundingClientRect();
  setDragged(key, { x: drag.clientX - left, y: drag.clientY - top });
}

/** Puts the dragged card where its tile was let go; it goes back when another is there, and nothing else ever moves. */
export function _lmDrop(drag: DragEvent, grid: HTMLElement): void {
  drag.preventDefault();
  const entry = _lmDragKey === null ? undefined : entryOf(_lmDragKey);
  const corner = { x: drag.clientX - taken.x, y: drag.clientY - taken.y };
  setDragged(null);
  const layout = _layoutMgrState?.layout;
  if (!entry || !layout) return;
  const box = grid.getBoundingClientRect();
  const x = 1 + Math.round((corner.x - box.left - inset) / ((box.width - 2 * inset) / LM_COLS));
  const y = 1 + Math.round((corner.y - box.top - inset) / rowPitch);
  const before = structuredClone(entry);
  const page = grid.dataset['page'] || entry.page || '';
  entry.page = page;
  const { w, h } = _lmRect(entry, page);
  const column = Math.min(Math.max(1, x), LM_COLS + 1 - w);
  const row = Math.max(1, y);
  if (!_lmFits(peersOf(layout, entry), entry, page, column, row, w, h)) {
    Object.assign(entry, before);
    return _layoutMgrRender();
  }
  _lmSetPos(entry, page, column, row);
  changed();
}

/** Pulls a tile by its right or lower edge; only the tile's own span follows the pointer until it is let go. */
export function _lmPull(press: PointerEvent, key: string): void {
  press.stopPropagation();
  const handle = press.currentTarget as HTMLElement;
  const tile = handle.closest<HTMLElement>('.lm-tile');
  const entry = entryOf(key);
  const layout = _layoutMgrState?.layout;
  if (!tile?.parentElement || !entry || !layout) return;
  const { left, top } = tile.getBoundingClientRect();
  const columnPitch = tile.parentElement.clientWidth / LM_COLS;
  const { x: column } = _lmPos(entry, entry.page);
  const most = column ? LM_COLS + 1 - column : LM_COLS;
  const wide = handle.dataset['dir'] === 'w';
  const size: { w?: number; h?: number } = {};
  followDrag(press, {
    cursor: wide ? 'ew-resize' : 'ns-resize',
    move(x, y) {
      if (wide) size.w = Math.max(1, Math.min(most, Math.ceil((press.clientX + x - left) / columnPitch)));
      else size.h = Math.max(1, Math.min(24, Math.ceil((press.clientY + y - top) / rowPitch)));
      if (wide) tile.style.gridColumnEnd = `span ${size.w}`;
      else tile.style.gridRowEnd = `span ${size.h}`;
    },
    end(isDropped) {
      if (!isDropped || (size.w === undefined && size.h === undefined)) return _layoutMgrRender();
      resize(peersOf(layout, entry), entry, size);
      changed();
    },
  });
}

/** Pulls every card up into the free cells above it, on all pages. */
export function _lmTidy(): void {
  const layout = _layoutMgrState?.layout ?? [];
  const byPage = Map.groupBy(layout.filter(isPlaced), ({ page }) => String(page ?? ''));
  let moved = 0;
  for (const [page, cards] of byPage) {
    _lmEnsureXY(cards, page);
    moved += _lmSettleUp(cards, page);
  }
  if (!moved) return void on.showToast({ kind: 'info', title: 'Nothing to tidy', msg: 'Every card is already as high as it can go.' });
  changed();
  on.showToast({ kind: 'success', title: 'Tidied', msg: `${counted(moved, 'card')} pulled up.` });
}

/** Takes off the cards that had nothing to show on the record that is open. */
export function _lmRemoveEmpty(): void {
  const state = _layoutMgrState;
  if (!state) return;
  const [first] = _lmEnsurePages(state.layout);
  const shown = state.layout.filter((entry) => isPlaced(entry) && (entry.page || first?.id) === state.activePage);
  const empty = shown.filter(({ type }) => on._edEmptyCards[type]);
  if (!empty.length) return;
  for (const entry of empty) entry.enabled = false;
  _layoutMgrRender();
  const title = `${counted(empty.length, 'empty card')} taken off this page`;
  on.showToast({ kind: 'success', title, msg: 'Press Save to keep it. They stay in the list and can come back any time.' });
}

/** Cards that are added one after the other stand side by side while there is room, like those that come together. */
function placeBeside(before: LayoutEntry, entry: LayoutEntry, { layout, activePage }: EditorState): void {
  const { x2, y } = _lmRect(before, activePage);
  const onPage = layout.filter((other) => isPlaced(other) && (other.page === activePage || other.alsoPages?.includes(activePage)));
  if (onPage.includes(before) && _lmFits(onPage, entry, activePage, x2, y, widthOf(entry.w), heightOf(entry.h)))
    _lmSetPos(entry, activePage, x2, y);
}

/** Puts a card on the page that shows: a new one, one that was switched off, or one of another page, which it leaves. */
export function _lmAddCard(type: string): void {
  const state = _layoutMgrState;
  if (!state) return;
  const known = state.layout[_lmIdxByKey(type)];
  const entry = known ?? { type, enabled: true, page: state.activePage, ..._sectionDefaultSize(type) };
  if (!known) state.layout.push(entry);
  else
    Object.assign(known, { enabled: true, ...(known.page !== state.activePage && { page: state.activePage, alsoPages: [], x: 0, y: 0 }) });
  // While it was off, another may have moved into its cells.
  const { x, y, w, h } = _lmRect(entry, state.activePage);
  if (!_lmFits(peersOf(state.layout, entry), entry, state.activePage, x, y, w, h)) _lmSetPos(entry, state.activePage, 0, 0);
  if (state.added && !_lmPos(entry, state.activePage).x) placeBeside(state.added, entry, state);
  state.added = entry;
  changed();
}

export function _lmMoveToPage(key: string, pageId: string): void {
  const entry = entryOf(key);
  if (!entry || entry.page === pageId) return;
  Object.assign(entry, { page: pageId, x: 0, y: 0, alsoPages: entry.alsoPages?.filter((id) => id !== pageId) });
  changed();
}

export function _lmToggleAlso(key: string, pageId: string): void {
  const entry = entryOf(key);
  if (!entry) return;
  const also = entry.alsoPages ?? [];
  entry.alsoPages = also.includes(pageId) ? also.filter((id) => id !== pageId) : [...also, pageId];
  changed();
}
