import { on } from '#core/page/handlers.ts';
import { openMenu } from '#core/page/kit/menu.ts';
import { _lmFits, _lmRect, LM_COLS } from '../../shared/grid.ts';
import { _lmEnsurePages } from '../../shared/layout.ts';
import { _edPeersFor, findCard, resizeCard } from './edits.ts';

const steps: { readonly [key: string]: readonly [x: number, y: number] } = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** Moves a card by the arrow keys to the next free place that way. */
export async function _edArrangeKey(press: KeyboardEvent, key: string): Promise<void> {
  const step = steps[press.key];
  const entry = findCard(key);
  const state = on._entityDetailState;
  if (!step || !entry || !state) return;
  press.preventDefault();
  const page = entry.page ?? '';
  const peers = _edPeersFor(state, entry);
  const { x, y, w, h } = _lmRect(entry);
  const lowest = Math.max(...peers.map((other) => _lmRect(other).y2));
  for (let far = 1; far <= lowest + LM_COLS; far++) {
    const [column, row] = [x + step[0] * far, y + step[1] * far];
    if (column < 1 || column + w - 1 > LM_COLS || row < 1 || row > lowest) return;
    if (!_lmFits(peers, entry, page, column, row, w, h)) continue;
    await on._edPlaceCard(key, page, column, row);
    // Its place may be further down than the window shows.
    return document.activeElement?.closest('.card')?.scrollIntoView({ block: 'nearest' });
  }
}

export function _edResizeKey(press: KeyboardEvent, key: string): void {
  const step = steps[press.key];
  const entry = findCard(key);
  if (!step || !entry) return;
  press.preventDefault();
  const { x, w, h } = _lmRect(entry);
  void resizeCard(key, { w: Math.max(1, Math.min(w + step[0], LM_COLS + 1 - x)), h: Math.max(1, Math.min(h + step[1], 24)) });
}

/** The pages that a card may move to. */
export function _edMoveMenu(button: HTMLElement, key: string): void {
  const layout = on._entityDetailState?.layout;
  const entry = findCard(key);
  if (!layout || !entry) return;
  const pages = _lmEnsurePages(layout);
  const choices = pages.map(({ id, label }) => ({
    label: label || 'Page',
    on: id === entry.page,
    run: () => void (id !== entry.page && on._edMoveCardToPage(key, id)),
  }));
  openMenu(button, [{ heading: 'Move to page' }, ...choices], 'Move to page');
}
