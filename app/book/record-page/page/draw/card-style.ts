import { on } from '#core/page/handlers.ts';
import { heightOf, LM_COLS, widthOf } from '../../shared/grid.ts';

/** The place of a card on the grid: pinned to its cell, or flowing with its size alone while it has none. */
export function _zvCardPos(width?: number, height?: number, x = 0, y = 0): string {
  if (on._zvFlowRender) return '';
  const w = widthOf(width);
  const h = heightOf(height);
  if (!(x > 0 && y > 0)) return `grid-column:span ${w};grid-row:span ${h}`;
  return `grid-column:${Math.min(x, LM_COLS + 1 - w)}/span ${w};grid-row:${y}/span ${h}`;
}
