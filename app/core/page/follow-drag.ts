import { _zvDragGuardEnd, _zvDragGuardStart } from './drag-guard.ts';

export interface Drag {
  cursor?: string;
  /** How far the pointer is from where it began. */
  move(x: number, y: number): void;
  end?(): void;
}

/** Follows the pointer from a press on a handle until it is let go, over whatever it passes. */
export function followDrag(press: PointerEvent, { cursor, move, end }: Drag): void {
  const handle = press.currentTarget as HTMLElement;
  press.preventDefault();
  const frames = _zvDragGuardStart(cursor);
  const over = new AbortController();
  const { signal } = over;
  const stop = (): void => {
    over.abort();
    handle.classList.remove('dragging');
    _zvDragGuardEnd(frames);
    if (handle.hasPointerCapture(press.pointerId)) handle.releasePointerCapture(press.pointerId);
    end?.();
  };
  handle.classList.add('dragging');
  handle.addEventListener('pointermove', (now) => move(now.clientX - press.clientX, now.clientY - press.clientY), { signal });
  handle.addEventListener('pointerup', stop, { signal });
  handle.addEventListener('pointercancel', stop, { signal });
  addEventListener('blur', stop, { signal });
  handle.setPointerCapture(press.pointerId);
}
