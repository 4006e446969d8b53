import { on } from '#core/page/handlers.ts';
import { _navFixedTop } from '../shared/nav-item.ts';
import { _zvNavMoveBefore } from './items.ts';

interface Dragged {
  /** The item that is being dragged, from the start to the drop. */
  _zvNavDragId: string;
}
declare module '#core/page/handlers.ts' {
  interface Handlers extends Dragged {}
}
Object.assign(window, { _zvNavDragId: '' } satisfies Dragged);

/** Makes a button of a bar one that can be dragged, and a place to drop another before. */
export function _zvNavBarDragProps(button: HTMLElement, id: string): void {
  const over = (on_: boolean) => (): void => void button.classList.toggle('drop-here', on_);
  button.draggable = true;
  button.ondragstart = (drag) => {
    on._zvNavDragId = id;
    drag.dataTransfer?.setData('text/plain', id);
    if (drag.dataTransfer) drag.dataTransfer.effectAllowed = 'move';
    button.classList.add('dragging');
  };
  button.ondragend = () => {
    on._zvNavDragId = '';
    button.classList.remove('dragging');
  };
  button.ondragover = (drag) => {
    const dragged = on._zvNavDragId;
    // The header's own pages never leave it.
    if (!dragged || dragged === id || (_navFixedTop(dragged) && !_navFixedTop(id))) return;
    drag.preventDefault();
    over(true)();
  };
  button.ondragleave = over(false);
  button.ondrop = (drag) => {
    const dragged = on._zvNavDragId;
    // A file is for the window.
    if (!dragged) return;
    drag.preventDefault();
    over(false)();
    on._zvNavDragId = '';
    _zvNavMoveBefore(dragged, id);
  };
}
