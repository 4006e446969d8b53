import { followDrag } from '#core/page/follow-drag.ts';
import { keep, kept } from '#core/page/kept.ts';
import { _zvZfix } from '#core/page/page-zoom.ts';

const storedUnder = 'zovira_dock_pos';

interface Point {
  x: number;
  y: number;
}

/** The shelf stays where it can be taken hold of again. */
export function insideWindow({ x, y }: Point, width: number, view: { width: number; height: number }): Point {
  return { x: Math.max(4, Math.min(x, view.width - width - 4)), y: Math.max(4, Math.min(y, view.height - 40)) };
}

function storedPlace(): Point | undefined {
  try {
    const { x, y } = JSON.parse(kept(storedUnder) ?? '') as Point;
    return Number.isFinite(x) && Number.isFinite(y) ? { x, y } : undefined;
  } catch {
    return undefined;
  }
}

function putAt(shelf: HTMLElement, wanted: Point): void {
  const { x, y } = insideWindow(wanted, shelf.getBoundingClientRect().width, { width: innerWidth, height: innerHeight });
  Object.assign(shelf.style, { left: `${_zvZfix(x)}px`, top: `${_zvZfix(y)}px`, right: 'auto', bottom: 'auto', transform: 'none' });
}

/** Puts the shelf where the user left it; it sits centred at the bottom otherwise. */
export function placeShelf(shelf: HTMLElement): void {
  const place = storedPlace();
  if (place) putAt(shelf, place);
}

function storePlace(shelf: HTMLElement): void {
  const { left, top } = shelf.getBoundingClientRect();
  keep(storedUnder, JSON.stringify({ x: Math.round(left), y: Math.round(top) }));
}

function shelfOf(event: Event): HTMLElement | undefined {
  return (event.currentTarget as HTMLElement).closest<HTMLElement>('#zvDock') ?? undefined;
}

/** Drags the whole shelf by its grip. */
export function _zvDockGripDown(event: PointerEvent): void {
  const shelf = shelfOf(event);
  if (!shelf) return;
  const { left, top } = shelf.getBoundingClientRect();
  followDrag(event, { cursor: 'grabbing', move: (x, y) => putAt(shelf, { x: left + x, y: top + y }), end: () => storePlace(shelf) });
}

export function _zvDockGripKey(event: KeyboardEvent): void {
  const shelf = shelfOf(event);
  const step = { ArrowLeft: [-20, 0], ArrowRight: [20, 0], ArrowUp: [0, -20], ArrowDown: [0, 20] }[event.key];
  if (!shelf || !step) return;
  event.preventDefault();
  const { left, top } = shelf.getBoundingClientRect();
  putAt(shelf, { x: left + (step[0] ?? 0), y: top + (step[1] ?? 0) });
  storePlace(shelf);
}

addEventListener('resize', () => {
  const shelf = document.getElementById('zvDock');
  if (shelf) placeShelf(shelf);
});
