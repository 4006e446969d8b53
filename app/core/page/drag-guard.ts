/** Runs each step, whatever the others do: a drag must always end whole. */
function each(...steps: (() => void)[]): void {
  for (const step of steps) {
    try {
      step();
    } catch (error) {
      console.error('[drag]', error);
    }
  }
}

/** Begins a drag: nothing gets selected, and no embedded frame swallows the moves. Hand the frames to `_zvDragGuardEnd`. */
export function _zvDragGuardStart(cursor = 'col-resize'): HTMLIFrameElement[] {
  const frames = [...document.querySelectorAll('iframe')];
  const { style } = document.body;
  each(
    () => (style.userSelect = 'none'),
    () => (style.cursor = cursor),
    () => frames.forEach((frame) => (frame.style.pointerEvents = 'none')),
    () => getSelection()?.removeAllRanges(),
  );
  return frames;
}

export function _zvDragGuardEnd(frames: HTMLIFrameElement[] = []): void {
  const { style } = document.body;
  each(
    () => (style.userSelect = ''),
    () => (style.cursor = ''),
    () => frames.forEach((frame) => (frame.style.pointerEvents = '')),
  );
}
