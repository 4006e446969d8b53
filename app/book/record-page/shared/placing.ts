import { _lmFits, _lmHits, _lmPos, _lmRect, _lmSetPos, heightOf, inReadingOrder, LM_COLS, type Rect, widthOf } from './grid.ts';
import { firstPage, isPlaced, type LayoutEntry } from './layout.ts';

function hasCell(sec: LayoutEntry, pageId: string): boolean {
  const { x, y } = _lmPos(sec, pageId);
  return x > 0 && y > 0;
}

/** Sets cards side by side from `top` on, and starts a new row below the tallest where one doesn't fit. */
function pack(cards: LayoutEntry[], pageId: string, top: number): void {
  let x = 1;
  let y = top;
  let tallest = 1;
  for (const card of cards) {
    const w = widthOf(card.w);
    if (x + w - 1 > LM_COLS) {
      y += tallest;
      x = tallest = 1;
    }
    _lmSetPos(card, pageId, x, y);
    x += w;
    tallest = Math.max(tallest, heightOf(card.h));
  }
}

/** Gives a cell to every card that has none: new ones go below all others, never into a gap. True when any got one. */
export function _lmEnsureXY(list: readonly LayoutEntry[], pageId: string): boolean {
  const unplaced = list.filter((card) => !hasCell(card, pageId));
  const placed = list.filter((card) => hasCell(card, pageId));
  if (!unplaced.length) return false;
  pack(unplaced, pageId, Math.max(1, ...placed.map((card) => _lmRect(card, pageId).y2)));
  return true;
}

function firstOverlap(items: readonly LayoutEntry[], pageId: string): [upper: LayoutEntry, lower: LayoutEntry] | undefined {
  const inOrder = items.toSorted((a, b) => _lmRect(a, pageId).y - _lmRect(b, pageId).y);
  for (const [at, upper] of inOrder.entries()) {
    const lower = inOrder.slice(at + 1).find((other) => _lmHits(_lmRect(upper, pageId), _lmRect(other, pageId)));
    if (lower) return [upper, lower];
  }
  return undefined;
}

/** Moves cards straight down until none covers another; the one that grew keeps its place. */
export function _lmPushDown(items: readonly LayoutEntry[], grown: LayoutEntry, pageId: string): void {
  for (let pass = 0; pass < 200; pass++) {
    const pair = firstOverlap(items, pageId);
    if (!pair) return;
    const [stays, moves] = pair[1] === grown ? (pair.toReversed() as typeof pair) : pair;
    _lmSetPos(moves, pageId, _lmPos(moves, pageId).x, _lmRect(stays, pageId).y2);
  }
}

/** Moves every card straight up as far as nothing is in its way; gives the number that moved. */
export function _lmSettleUp(items: readonly LayoutEntry[], pageId: string): number {
  let moved = 0;
  for (const card of inReadingOrder(items, pageId)) {
    const { x, y: from, w, h } = _lmRect(card, pageId);
    let y = from;
    while (y > 1 && _lmFits(items, card, pageId, x, y - 1, w, h)) y--;
    if (y === from) continue;
    _lmSetPos(card, pageId, _lmPos(card, pageId).x, y);
    moved++;
  }
  return moved;
}

/** The widest a card may get, up to `w`, without reaching past the grid or into a card beside it. */
export function _lmClampWidth(peers: readonly LayoutEntry[], sec: LayoutEntry, pageId: string, w: number): number {
  const own = _lmRect(sec, pageId);
  const others = peers.filter((other) => other !== sec).map((other) => _lmRect(other, pageId));
  const most = Math.min(LM_COLS + 1, ...others.filter((other) => isBeside(own, other)).map(({ x }) => x)) - own.x;
  return Math.min(widthOf(w), most);
}

/** At the right of a card and level with it. What stands below, within its columns, gives way to a taller card instead. */
function isBeside(own: Rect, other: Rect): boolean {
  const level = own.y < other.y2 && other.y < own.y2;
  return level && other.x > own.x && (other.x >= own.x2 || other.y <= own.y);
}

export interface Moved {
  type: string;
  page: string;
  from: number;
  to: number;
}

/** Moves down, in place, every card that covers one above it, so that none is hidden under another. */
export function _layoutResolveOverlaps(layout: readonly LayoutEntry[]): Moved[] {
  const pages = Map.groupBy(
    layout.filter((card) => isPlaced(card) && hasCell(card, '')),
    ({ page }) => page || firstPage.id,
  );
  const moves: Moved[] = [];
  for (const [page, cards] of pages) {
    const settled: LayoutEntry[] = [];
    for (const card of inReadingOrder(cards)) {
      const { x, y: from, w, h } = _lmRect(card);
      let y = from;
      while (y < from + 500 && !_lmFits(settled, card, '', x, y, w, h)) y++;
      if (y !== from) {
        card.y = y;
        moves.push({ type: card.type, page, from, to: y });
      }
      settled.push(card);
    }
  }
  return moves;
}
