import { isPlaced, type Cell, type LayoutEntry } from './layout.ts';

export const LM_COLS = 12;

/** The cells a card takes: from `x` and `y` to just before `x2` and `y2`. */
export interface Rect extends Cell {
  w: number;
  h: number;
  x2: number;
  y2: number;
}

/** Whether the card is at another page's home here, and so keeps a cell of its own. */
function isGuest({ page, alsoPages }: LayoutEntry, pageId: string): boolean {
  if (!pageId || pageId === page) return false;
  return Boolean(page) || alsoPages?.includes(pageId) === true;
}

/** Where a card stands on a page; zeros while it has no cell there. Without a page its home is meant. */
export function _lmPos(sec: LayoutEntry, pageId = ''): Cell {
  const at = isGuest(sec, pageId) ? sec.pos?.[pageId] : sec;
  return { x: Number(at?.x) || 0, y: Number(at?.y) || 0 };
}

export function _lmSetPos(sec: LayoutEntry, pageId: string, x: number, y: number): void {
  if (isGuest(sec, pageId)) sec.pos = { ...sec.pos, [pageId]: { x, y } };
  else Object.assign(sec, { x, y });
}

export function widthOf(w: unknown): number {
  return Math.max(1, Math.min(LM_COLS, Math.round(Number(w)) || LM_COLS));
}

export function heightOf(h: unknown): number {
  return Math.max(1, Math.round(Number(h)) || 1);
}

function rect(x: number, y: number, width: unknown, height: unknown): Rect {
  const w = widthOf(width);
  const h = heightOf(height);
  const left = Math.max(1, Math.min(x || 1, LM_COLS - w + 1));
  const top = Math.max(1, y || 1);
  return { x: left, y: top, w, h, x2: left + w, y2: top + h };
}

/** The one rule for the size of a card: the page, the editors and the check for overlaps all follow it. */
export function _lmRect(sec: LayoutEntry, pageId?: string): Rect {
  const { x, y } = _lmPos(sec, pageId);
  return rect(x, y, sec.w, sec.h);
}

export function _lmHits(a: Rect, b: Rect): boolean {
  return a.x < b.x2 && b.x < a.x2 && a.y < b.y2 && b.y < a.y2;
}

/** Whether a card of this size may stand there without covering another. */
export function _lmFits(
  peers: readonly LayoutEntry[],
  sec: LayoutEntry,
  pageId: string,
  x: number,
  y: number,
  w?: number,
  h?: number,
): boolean {
  const wanted = rect(x, y, w, h);
  return !peers.some((other) => other !== sec && _lmHits(wanted, _lmRect(other, pageId)));
}

/** The cards that share a card's page, itself among them. */
export function peersOf(layout: readonly LayoutEntry[], sec: LayoutEntry): LayoutEntry[] {
  return layout.filter((other) => isPlaced(other) && String(other.page ?? '') === String(sec.page ?? ''));
}

/** Cards as one reads them: by row, then column. */
export function inReadingOrder(cards: readonly LayoutEntry[], pageId?: string): LayoutEntry[] {
  const at = new Map(cards.map((card) => [card, _lmRect(card, pageId)] as const));
  return cards.toSorted((a, b) => at.get(a)!.y - at.get(b)!.y || at.get(a)!.x - at.get(b)!.x);
}
