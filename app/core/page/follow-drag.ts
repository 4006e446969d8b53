import { _zvDragGuardEnd, _zvDragGuardStart } from './drag-guard.ts';

export interface Drag {
  cursor?: string;
  /** How far the pointer is from where it began. */
  move(x: number, y: number): void;
  /** Where the user changed their mind, it has been moved back first, and nothing was dropped. */
  end?(isDropped: boolean): void;
}

/** Follows the pointer from a press on a handle until it is let go, over whatever it passes. Escape gives the drag up. */
export function followDrag(press: PointerEvent, { cursor, move, end }: Drag): void {
  const handle = press.currentTarget as HTMLElement;
  press.preventDefault();
  const frames = _zvDragGuardStart(cursor);
  const over = new AbortController();
  const { signal } = over;
  const stop = (isDropped: boolean): void => {
    over.abort();
    handle.classList.remove('dragging');
    _zvDragGuardEnd(frames);
    if (handle.hasPointerCapture(press.pointerId)) handle.releasePointerCapture(press.pointerId);
    end?.(isDropped);
  };
  const letGo = (): void => stop(true);
  const giveUp = (key: KeyboardEvent): void => {
    if (key.key !== 'Escape') return;
    // The dialog or page that it is in stays open.
    key.preventDefault();
    key.stopImmediatePropagation();
    move(0, 0);
    stop(false);
  };
  handle.classList.add('dragging');
  handle.addEventListener('pointermove', (now) => move(now.clientX - press.clientX, now.clientY - press.clientY), { signal });
  handle.addEventListener('pointerup', letGo, { signal });
  handle.addEventListener('pointercancel', letGo, { signal });
  addEventListener('blur', letGo, { signal });
  addEventListener('keydown', giveUp, { capture: true, signal });
  handle.setPointerCapture(press.pointerId);
}
