import { ask } from '#core/page/ask.ts';
import { on } from '#core/page/handlers.ts';
import { inReadingOrder, _lmFits, _lmPos, _lmRect, _lmSetPos } from '../../shared/grid.ts';
import { readLayout } from '../../shared/layout-routes.ts';
import { cardKey, isPlaced, type LayoutEntry } from '../../shared/layout.ts';
import type { PageState } from '../page-state.ts';

const restMs = 4000;
const mostPasses = 24;
/** When each shared view was last settled; a save draws it anew, which would settle it again. */
export const _roomSettledAt: { [roomId: string]: number } = {};

/** Moves a card up and to the left as far as it goes; true when it moved. */
function settle(drawn: readonly LayoutEntry[], card: LayoutEntry, page: string): boolean {
  const start = _lmPos(card, page);
  if (!start.y) return false;
  let { x, y } = start;
  for (let pass = 0; pass < mostPasses; pass++) {
    const before = [x, y].join();
    while (y > 1 && _lmFits(drawn, card, page, x, y - 1, card.w, card.h)) y--;
    while (x > 1 && _lmFits(drawn, card, page, x - 1, y, card.w, card.h)) x--;
    if (before === [x, y].join()) break;
  }
  _lmSetPos(card, page, x, y);
  return x !== start.x || y !== start.y;
}

/** Puts what the view can't draw below all that it draws: a saved layout has no card under another. */
function sink(cards: readonly LayoutEntry[], drawn: readonly LayoutEntry[], page: string): void {
  let row = Math.max(...drawn.map((card) => _lmRect(card, page).y2));
  for (const card of cards) {
    _lmSetPos(card, page, 1, row);
    row = _lmRect(card, page).y2;
  }
}

function settleGrid(layout: readonly LayoutEntry[], grid: HTMLElement): boolean {
  const keys = new Set([...grid.querySelectorAll<HTMLElement>('[data-edkey]')].map(({ dataset }) => dataset['edkey']));
  const page = grid.dataset['edpageid'] ?? '';
  const placed = layout.filter((entry) => isPlaced(entry) && (!page || !entry.page || entry.page === page));
  const { drawn = [], others = [] } = Object.groupBy(placed, (entry) => (keys.has(cardKey(entry)) ? 'drawn' : 'others'));
  const moved = inReadingOrder(drawn, page)
    .map((card) => settle(drawn, card, page))
    .some(Boolean);
  if (moved) sink(others, drawn, page);
  return moved;
}

/** A view that looks like the record's own page goes on doing so: a save would end that. */
async function hasOwnLayout({ type }: PageState): Promise<boolean> {
  const answer = await ask(readLayout, { type, scope: 'room' });
  return answer.ok && Boolean(answer.layout?.length);
}

/** Closes the gaps that cards leave which a shared view can't draw. */
export async function _roomSettleGaps(): Promise<void> {
  const state = on._entityDetailState;
  const { layout, mountEl, scope } = state ?? {};
  if (!state || scope !== 'room' || !layout || !mountEl) return;
  const room = state.roomId || state.id;
  if (Date.now() - (_roomSettledAt[room] ?? 0) < restMs || !(await hasOwnLayout(state))) return;
  const grids = [...mountEl.querySelectorAll<HTMLElement>('#edGrid, .edGridPage')];
  if (on._entityDetailState !== state || !grids.map((grid) => settleGrid(layout, grid)).some(Boolean)) return;
  _roomSettledAt[room] = Date.now();
  if (await on._edSaveLayoutNow(true)) await on._entityDetailRefresh();
}
