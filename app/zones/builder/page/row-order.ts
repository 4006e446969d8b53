// Gives every row of a block a grip. A row is found by its remove button, so an editor needs to do nothing for it.
import { on } from '#core/page/handlers.ts';
import { wayOf } from '#core/page/kit.ts';
import { moveWithin } from '../shared/blocks.ts';
import { _rbFind, _roomBlocks, cardOf } from './state.ts';

let drag: { id: string; from: number } | undefined;

function move(id: string, from: number, to: number): boolean {
  const moved = moveWithin(_rbFind(id)?.rows ?? [], from, to);
  if (moved) on._rbRender();
  return moved;
}

function rowsIn(card: HTMLElement, id: string): [index: number, row: HTMLElement][] {
  const start = `_rbRowDel(${JSON.stringify(id)},`;
  const buttons = new Map<number, HTMLElement>();
  for (const button of card.querySelectorAll<HTMLElement>('[onclick]')) {
    const index = parseInt(button.getAttribute('onclick')?.split(start)[1] ?? '');
    if (index >= 0 && !buttons.has(index)) buttons.set(index, button);
  }
  if (buttons.size < 2) return [];
  const holdsOne = (around: HTMLElement): boolean => [...buttons.values()].filter((button) => around.contains(button)).length === 1;
  const rowOf = (inner: HTMLElement): HTMLElement =>
    inner.parentElement && holdsOne(inner.parentElement) ? rowOf(inner.parentElement) : inner;
  return [...buttons].map(([index, button]) => [index, rowOf(button)]);
}

function unmark(...marks: string[]): void {
  for (const row of document.querySelectorAll('[data-zvro]')) row.classList.remove('zvRo-before', 'zvRo-after', ...marks);
}

function endDrag(): void {
  drag = undefined;
  unmark('zvRo-dragging');
}

function wire(row: HTMLElement, id: string, index: number, count: number): void {
  const grip = Object.assign(document.createElement('span'), {
    className: 'zvRo-grip',
    draggable: true,
    tabIndex: 0,
    role: 'button',
    ariaLabel: `Move row ${index + 1} of ${count}`,
    title: 'Drag to reorder — or focus this handle and press Alt+↑ / Alt+↓',
    textContent: '⋮⋮',
  });
  const { display, flexDirection } = getComputedStyle(row);
  row.classList.toggle('zvRo-abs', !display.endsWith('flex') || flexDirection !== 'row');
  row.dataset['zvro'] = `${id}:${index}`;
  Object.assign(row, { role: 'group', ariaLabel: `Row ${index + 1} of ${count}` });
  row.prepend(grip);
  const isAfter = ({ clientY }: DragEvent): boolean => clientY > row.getBoundingClientRect().top + row.getBoundingClientRect().height / 2;

  grip.addEventListener('dragstart', (start) => {
    start.stopPropagation();
    drag = { id, from: index };
    row.classList.add('zvRo-dragging');
    if (!start.dataTransfer) return;
    start.dataTransfer.effectAllowed = 'move';
    start.dataTransfer.setData('application/x-zv-row', `${id}:${index}`);
    start.dataTransfer.setDragImage(row, 14, 14);
  });
  grip.addEventListener('dragend', endDrag);
  row.addEventListener('dragover', (over) => {
    if (drag?.id !== id) return;
    over.preventDefault();
    if (over.dataTransfer) over.dataTransfer.dropEffect = 'move';
    unmark();
    row.classList.add(isAfter(over) ? 'zvRo-after' : 'zvRo-before');
  });
  row.addEventListener('drop', (drop) => {
    if (drag?.id !== id) return;
    drop.preventDefault();
    const { from } = drag;
    const gap = isAfter(drop) ? index + 1 : index;
    endDrag();
    move(id, from, gap > from ? gap - 1 : gap);
  });
  grip.addEventListener('keydown', (press) => {
    const way = wayOf(press);
    if (!way) return;
    press.preventDefault();
    const to = index + way;
    if (move(id, index, to)) cardOf(id)?.querySelector<HTMLElement>(`[data-zvro$=":${to}"] > .zvRo-grip`)?.focus();
  });
}

export function decorate(): void {
  for (const { id = '' } of _roomBlocks.filter(({ rows = [] }) => rows.length > 1)) {
    const card = cardOf(id);
    const found = card ? rowsIn(card, id) : [];
    for (const [index, row] of found) if (!row.dataset['zvro']) wire(row, id, index, found.length);
  }
}
