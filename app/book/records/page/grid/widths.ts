import { followDrag } from '#core/page/follow-drag.ts';
import { keep, kept } from '#core/page/kept.ts';
import { widthName } from '#core/page/kit.ts';
import { _zvZfix } from '#core/page/page-zoom.ts';

const least = 56;
const keyOf = (type: string): string => `zv_et_colw_${type}`;

type Widths = { [field: string]: number };

/** The widths that the user gave the columns of a type on this computer. */
export function storedWidths(type: string): Widths {
  try {
    const stored: unknown = JSON.parse(kept(keyOf(type)) ?? '{}');
    return stored && typeof stored === 'object' ? (stored as Widths) : {};
  } catch {
    return {};
  }
}

function store(type: string, field: string, width: number): void {
  keep(keyOf(type), JSON.stringify({ ...storedWidths(type), [field]: width }));
}

function widen(heading: HTMLTableCellElement, width: number): number {
  const given = Math.max(least, Math.round(width));
  heading.closest('table')?.style.setProperty(widthName(heading.cellIndex), `${given}px`);
  return given;
}

/** Follows the pointer from the right edge of a heading and keeps the width it ends with. */
export function _etColResizeStart(press: PointerEvent, type: string, field: string): void {
  press.stopPropagation();
  const heading = (press.currentTarget as HTMLElement).closest('th');
  if (!heading) return;
  const start = heading.offsetWidth;
  let width = start;
  followDrag(press, {
    cursor: 'col-resize',
    move: (x) => (width = widen(heading, start + _zvZfix(x))),
    end: () => store(type, field, width),
  });
}

/** Makes a column wider or narrower by key. */
export function resizeBy(heading: HTMLTableCellElement, type: string, field: string, step: number): void {
  store(type, field, widen(heading, heading.offsetWidth + step));
}
