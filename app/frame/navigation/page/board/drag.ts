import type { Section } from '../../shared/board.ts';
import { _nmDrag, _nmDragIdx, _nmMoveTo } from './state.ts';
import { on } from '#core/page/handlers.ts';

const watched = new WeakSet<HTMLElement>();

/** The card or zone under the pointer that takes a drop. */
function targetOf(drag: DragEvent): HTMLElement | null {
  return _nmDragIdx === null || !(drag.target instanceof Element) ? null : drag.target.closest<HTMLElement>('[data-nm-sec]');
}

function outline(target: HTMLElement | null): void {
  for (const other of document.querySelectorAll('.nm-over')) if (other !== target) other.classList.remove('nm-over');
  target?.classList.add('nm-over');
}

/** One set of listeners for the whole board, whose cards come and go. */
export function watchDrags(root: HTMLElement): void {
  if (watched.has(root)) return;
  watched.add(root);
  root.addEventListener('dragstart', (drag) => {
    const card = (drag.target as Element).closest<HTMLElement>('[data-nm-idx]');
    if (!card) return;
    _nmDrag(card.dataset['nmSec'] as Section, Number(card.dataset['nmIdx']));
    if (drag.dataTransfer) drag.dataTransfer.effectAllowed = 'move';
    // the picture that follows the pointer is taken first
    requestAnimationFrame(() => card.classList.add('dragging'));
  });
  root.addEventListener('dragover', (drag) => {
    const target = targetOf(drag);
    outline(target);
    if (target) drag.preventDefault();
  });
  root.addEventListener('drop', (drag) => {
    const target = targetOf(drag);
    outline(null);
    if (!target) return;
    drag.preventDefault();
    const { nmSec, nmIdx } = target.dataset;
    _nmMoveTo(nmSec as Section, nmIdx === undefined ? null : Number(nmIdx));
  });
  root.addEventListener('dragend', () => {
    outline(null);
    if (_nmDragIdx === null) return;
    _nmDrag(null, null);
    on.renderNavManager();
  });
}
