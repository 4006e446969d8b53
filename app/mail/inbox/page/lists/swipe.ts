/** A row can be swiped sideways, by pointer or trackpad, to uncover an action on each side; a long drag runs it at once. */
import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { icon, type IconKey } from '#core/page/kit.ts';

interface SwipeAction {
  label: string;
  icon: IconKey;
  bg: string;
  run(id: string): unknown;
}

const remove: SwipeAction = { label: 'Delete', icon: 'trash', bg: 'var(--red)', run: (hash) => on._inboxDeleteThread(hash) };

/** `right` is uncovered by a swipe to the right, and so stands at the row's left edge. */
export const _ZV_SWIPE_KINDS: Record<string, { left: SwipeAction; right: SwipeAction }> = {
  inbox_thread: {
    right: { label: 'Archive', icon: 'archive', bg: 'var(--green)', run: (hash) => on._inboxArchiveThread(hash) },
    left: remove,
  },
  inbox_archived: {
    right: { label: 'To inbox', icon: 'inbox', bg: 'var(--green)', run: (hash) => on._inboxArchiveThread(hash, false) },
    left: remove,
  },
};
export const _ZV_SWIPE_REVEAL = 76;
export const _ZV_SWIPE_SLOP = 6;
const settleMs = 130;

/** The row that stands open, by its visible layer: 1 to the right, -1 to the left. */
let opened: { layer: HTMLElement; way: number } | undefined;
let drag: { layer: HTMLElement; x: number; y: number; offset: number; isSideways: boolean } | undefined;
let scrolled: { layer: HTMLElement; offset: number; timer?: ReturnType<typeof setTimeout> } | undefined;
let isInstalled = false;

const kindOf = (layer: HTMLElement): (typeof _ZV_SWIPE_KINDS)[string] | undefined =>
  _ZV_SWIPE_KINDS[layer.parentElement?.dataset['swipeKind'] ?? ''];

function slide(layer: HTMLElement, offset: number, snaps = false): void {
  layer.classList.toggle('zv-snap', snaps);
  layer.style.transform = offset ? `translateX(${offset}px)` : '';
  layer.parentElement?.setAttribute('data-swiped', offset > 0 ? 'right' : offset < 0 ? 'left' : '');
}

function close(layer: HTMLElement | undefined): void {
  if (layer) slide(layer, 0, true);
  if (opened?.layer === layer) opened = undefined;
}

/** Opens the row where it was moved far enough, else lets it spring back. */
function settle(layer: HTMLElement, offset: number): void {
  if (Math.abs(offset) < _ZV_SWIPE_REVEAL / 2) return close(layer);
  if (opened?.layer !== layer) close(opened?.layer);
  opened = { layer, way: Math.sign(offset) };
  slide(layer, opened.way * _ZV_SWIPE_REVEAL, true);
}

function run(layer: HTMLElement, side: 'left' | 'right'): void {
  close(layer);
  kindOf(layer)?.[side].run(layer.parentElement?.dataset['swipeId'] ?? '');
}

/** The visible layer under an event, its action layers made; nothing for a row of no known kind. */
function layerAt({ target }: Event): HTMLElement | undefined {
  const layer = target instanceof Element ? target.closest<HTMLElement>('.zv-swipe > .zv-swipe-fg') : null;
  const kind = layer && kindOf(layer);
  if (!layer || !kind) return undefined;
  if (layer.parentElement?.querySelector('.zv-swipe-act')) return layer;
  for (const [side, edge] of [
    ['right', 'l'],
    ['left', 'r'],
  ] as const) {
    const { label, icon: key, bg } = kind[side];
    const made = html`<div class="zv-swipe-act zv-swipe-act-${edge}" style="background:${bg}"><button type="button" title="${label}">${icon(key, 's')}${label}</button></div>`;
    layer.insertAdjacentHTML('beforebegin', made.text);
    layer.previousElementSibling?.addEventListener('click', (press) => {
      press.stopPropagation();
      run(layer, side);
    });
  }
  return layer;
}

/** The click that ends a gesture must not open the row. Where none follows, the next press is a new matter. */
function swallowClick(): void {
  const over = new AbortController();
  const swallow = (press: Event): void => {
    press.stopPropagation();
    press.preventDefault();
    over.abort();
  };
  addEventListener('click', swallow, { capture: true, signal: over.signal });
  for (const type of ['pointerdown', 'keydown']) addEventListener(type, () => over.abort(), { capture: true, signal: over.signal });
}

function press(down: PointerEvent): void {
  const target = down.target as Element;
  // To close the row here would pull the uncovered button away before its click.
  if (down.button > 0 || target.closest?.('.zv-swipe-act')) return;
  const face = target.closest?.('.zv-swipe-fg');
  if (!face) return close(opened?.layer);
  const control = target.closest('[onclick], a, button, input, select, textarea');
  const layer = control && control !== face && face.contains(control) ? undefined : layerAt(down);
  if (!layer) return;
  const wasOpen = opened?.layer === layer;
  close(opened?.layer);
  if (wasOpen) return swallowClick();
  layer.classList.remove('zv-snap');
  drag = { layer, x: down.clientX, y: down.clientY, offset: 0, isSideways: false };
}

function move(moved: PointerEvent): void {
  // The list may have been drawn anew under the pointer.
  if (!drag?.layer.isConnected) return void (drag = undefined);
  // The list is drawn larger than the pointer's pixels.
  const zoom = drag.layer.currentCSSZoom;
  const [across, down] = [(moved.clientX - drag.x) / zoom, (moved.clientY - drag.y) / zoom];
  if (!drag.isSideways) {
    if (Math.max(Math.abs(across), Math.abs(down)) < _ZV_SWIPE_SLOP) return;
    if (Math.abs(across) <= Math.abs(down)) return void (drag = undefined);
    drag.isSideways = true;
    drag.layer.classList.add('zv-drag');
    if (moved.isTrusted) drag.layer.setPointerCapture(moved.pointerId);
  }
  moved.preventDefault();
  // Beyond this the row follows like a rubber band.
  const free = 2.4 * _ZV_SWIPE_REVEAL;
  drag.offset = Math.abs(across) <= free ? across : Math.sign(across) * (free + 0.35 * (Math.abs(across) - free));
  slide(drag.layer, drag.offset);
}

function release({ type }: PointerEvent): void {
  const ended = drag;
  drag = undefined;
  if (!ended?.isSideways) return;
  const { layer, offset } = ended;
  layer.classList.remove('zv-drag');
  if (type === 'pointercancel') return close(layer);
  if (Math.abs(offset) >= Math.max(120, (layer.offsetWidth || 300) / 2)) run(layer, offset > 0 ? 'right' : 'left');
  else settle(layer, offset);
  swallowClick();
}

/** A trackpad uncovers an action and never runs it. Steps under 3 are the tail of a flick. */
function wheel(step: WheelEvent): void {
  const across = Math.abs(step.deltaX);
  const layer = across > Math.abs(step.deltaY) && across >= 3 ? layerAt(step) : undefined;
  if (!layer) return;
  step.preventDefault();
  clearTimeout(scrolled?.timer);
  if (scrolled?.layer !== layer) {
    close(scrolled?.layer);
    // From 0 the tail of the gesture that opened the row would slam it shut.
    scrolled = { layer, offset: opened?.layer === layer ? opened.way * _ZV_SWIPE_REVEAL : 0 };
  }
  const most = 1.6 * _ZV_SWIPE_REVEAL;
  const offset = (scrolled.offset = Math.max(-most, Math.min(most, scrolled.offset - step.deltaX)));
  slide(layer, offset);
  scrolled.timer = setTimeout(() => {
    settle(layer, offset);
    scrolled = undefined;
  }, settleMs);
}

export function _zvSwipeInstall(): void {
  if (isInstalled) return;
  isInstalled = true;
  document.addEventListener('pointerdown', press);
  document.addEventListener('pointermove', move);
  document.addEventListener('pointerup', release);
  document.addEventListener('pointercancel', release);
  // A wheel listener that may cancel makes every scroll wait for the page, so only rows that swipe get one.
  document.addEventListener('pointerover', ({ target }) => {
    (target as Element).closest?.<HTMLElement>('.zv-swipe')?.addEventListener('wheel', wheel, { passive: false });
  });
}
