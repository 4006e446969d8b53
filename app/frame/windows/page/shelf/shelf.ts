import { call, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon, isIcon } from '#core/page/icons/icon.ts';
import type { RecordName } from '../opened-as.ts';
import { placeShelf } from './place.ts';

/** Work that was put aside: a press opens it again. */
export interface Pill {
  id: string;
  icon: Html | string;
  label: string;
  /** Gives false when it could not be opened; the pill stays then. */
  open(): unknown;
  meta: { split?: RecordName };
}

export const pills: Pill[] = [];

export function pillOf(id: string): Pill | undefined {
  return pills.find((pill) => pill.id === id);
}

/** Puts something aside. A pill of the same id takes the place of the earlier one. */
export function _zvDockAdd(id: string, mark: Html | string, label: string, open: () => unknown, meta: Pill['meta'] = {}): void {
  const pill = { id, icon: mark, label, open, meta };
  const at = pills.findIndex((other) => other.id === id);
  pills.splice(at < 0 ? pills.length : at, at < 0 ? 0 : 1, pill);
  paintShelf();
}

export function _zvDockRemove(id: string): void {
  const at = pills.findIndex((pill) => pill.id === id);
  if (at < 0) return;
  pills.splice(at, 1);
  paintShelf();
}

export async function _zvDockPress(id: string): Promise<void> {
  if ((await pillOf(id)?.open()) !== false) _zvDockRemove(id);
}

function pillHtml({ id, icon: mark, label, meta }: Pill): Html {
  const drawn = typeof mark === 'string' && isIcon(mark) ? icon(mark, 13) : mark;
  const own = {
    type: 'button',
    class: 'btn line',
    draggable: 'true',
    'data-pill': id,
    title: meta.split ? `${label} — drag it to an edge of the window to read it beside the page` : label,
    onclick: call('_zvDockPress', id),
    ondragstart: call('_zvDockDragStart', event, id),
    ondragend: call('_zvDockDragEnd'),
    ondragover: call('_zvDockOver', event),
    ondrop: call('_zvDockDrop', event, id),
    onkeydown: call('_zvDockKey', event, id),
  };
  return html`<button${attributes(own)}>${drawn}<span class="cut">${label}</span></button>`;
}

function paintShelf(): void {
  const held = document.activeElement?.closest<HTMLElement>('#zvDock [data-pill]')?.dataset['pill'];
  let shelf = document.getElementById('zvDock');
  if (!pills.length) return shelf?.remove();
  if (!shelf) {
    shelf = Object.assign(document.createElement('nav'), { id: 'zvDock', ariaLabel: 'Put aside' });
    document.body.append(shelf);
  }
  const grip = {
    class: 'shelf-grip',
    title: 'Drag to move this shelf',
    onpointerdown: call('_zvDockGripDown', event),
    onkeydown: call('_zvDockGripKey', event),
  };
  shelf.innerHTML =
    html`<button type="button"${attributes(grip)} aria-label="Move this shelf">${icon('grip', 's')}</button>${pills.map(pillHtml)}`.text;
  placeShelf(shelf);
  if (held) shelf.querySelector<HTMLElement>(`[data-pill="${CSS.escape(held)}"]`)?.focus();
}

/** Takes a pill out and puts it in just before another. */
export function movePill(id: string, beforeId: string | undefined): void {
  const [from, pill] = [pills.findIndex((other) => other.id === id), pillOf(id)];
  if (!pill || id === beforeId || (beforeId && !pillOf(beforeId))) return;
  pills.splice(from, 1);
  const to = pills.findIndex((other) => other.id === beforeId);
  pills.splice(to < 0 ? pills.length : to, 0, pill);
  paintShelf();
}

export function isRecordPill(id: string): boolean {
  return pillOf(id)?.meta.split !== undefined;
}
