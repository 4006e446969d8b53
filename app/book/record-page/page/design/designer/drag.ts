import { followDrag } from '#core/page/follow-drag.ts';
import { takeDown, putOnTop, takeOut, widen } from '../edits.ts';
import { change, toGroup } from './field-menu.ts';

/** The field that is being dragged, and whether it was taken from among the stats. */
let held: { key: string; fromTop: boolean } | undefined;

export function _clDrag(drag: DragEvent, key: string, fromTop: boolean): void {
  drag.dataTransfer?.setData('text/plain', key);
  held = { key, fromTop };
}

function mark(place: Element | null): void {
  for (const one of document.querySelectorAll('.cl-board .is-over')) one.classList.remove('is-over');
  place?.classList.add('is-over');
}

export function _clDragOver(drag: DragEvent): void {
  if (!held) return;
  drag.preventDefault();
  mark((drag.target as Element).closest('.lm-tile, .cl-fields'));
}

/** Puts the field before the one that it was let go on, or at the end. `rest` is the list of those that no group has. */
export function _clDrop(drag: DragEvent, group: number | 'top' | 'rest'): void {
  drag.preventDefault();
  mark(null);
  const taken = held;
  held = undefined;
  if (!taken) return;
  const { key, fromTop } = taken;
  const tile = (drag.target as Element).closest<HTMLElement>('.lm-tile');
  const at = tile ? Number(tile.dataset['at']) : undefined;
  change(key, (design) => {
    if (group === 'top') return putOnTop(design, key, at);
    if (fromTop) takeDown(design, key);
    if (group !== 'rest') toGroup(design, key, group, at);
    else if (!fromTop) takeOut(design, key);
    return true;
  });
}

/** Pulls a field by its right edge. */
export function _clPull(press: PointerEvent, key: string): void {
  press.stopPropagation();
  const tile = (press.currentTarget as HTMLElement).closest<HTMLElement>('.lm-tile');
  const line = tile?.parentElement;
  if (!tile || !line) return;
  const { width } = tile.getBoundingClientRect();
  const column = line.clientWidth / 12;
  let span = Math.max(1, Math.round(width / column));
  followDrag(press, {
    cursor: 'ew-resize',
    move(x) {
      span = Math.max(1, Math.min(12, Math.round((width + x) / column)));
      tile.style.gridColumnEnd = `span ${span}`;
    },
    end: () => change(key, (design) => widen(design, key, () => span)),
  });
}
