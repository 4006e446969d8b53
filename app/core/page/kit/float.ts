import { rememberFocus } from '../focus-again.ts';
import type { Html } from '../html.ts';
import { _zvZfix } from '../page-zoom.ts';

/** What a menu or popover belongs to: an element, or the place of the pointer. */
export type Anchor = Element | { clientX: number; clientY: number };

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

function boxOf(anchor: Anchor): Box {
  if (anchor instanceof Element) return anchor.getBoundingClientRect();
  const { clientX: x, clientY: y } = anchor;
  return { left: x, right: x, top: y, bottom: y };
}

/** The element that new floating things must stand in: what lies outside an open dialog can't be pressed. */
export function topmost(): HTMLElement {
  return [...document.querySelectorAll<HTMLElement>('dialog:modal')].at(-1) ?? document.body;
}

/** `end` stands below with its right edge on the anchor's, for what is at the right of a row; `beside` at the right of its anchor. */
export type Side = 'below' | 'end' | 'beside';

const margin = 8;
/** Where a length that begins at a place stands whole inside the window, or at its beginning where it is too long. */
const inside = (at: number, length: number, most: number): number => Math.round(Math.max(margin, Math.min(at, most - margin - length)));

/** Below the box, or above it where there is more room; always 8 px inside the window. */
export function placeFor(
  box: Box,
  size: { width: number; height: number },
  view: { width: number; height: number },
  side: Side = 'below',
): { left: number; top: number } {
  const beside = side === 'beside';
  const below = beside ? box.top - 6 : box.bottom + 4;
  const above = beside ? box.bottom + 6 - size.height : box.top - 4 - size.height;
  const top = below + size.height <= view.height - margin || above < margin ? below : above;
  const right = beside ? box.right + 2 : box.left;
  const left =
    side !== 'end' && right + size.width <= view.width - margin ? right : beside ? box.left - 2 - size.width : box.right - size.width;
  return { left: inside(left, size.width, view.width), top: inside(top, size.height, view.height) };
}

function put(floating: HTMLElement, { left, top }: { left: number; top: number }): void {
  floating.style.left = `${_zvZfix(left)}px`;
  floating.style.top = `${_zvZfix(top)}px`;
}

/**
 * Moves it back into the window where rows that came later, or a smaller window, left a part of it outside, and closes it
 * with the page that it belongs to. Gives what ends this.
 */
function keepInside(floating: HTMLElement, page?: Element | null): () => void {
  const settle = (): void => {
    if (page && !page.checkVisibility()) return void requestAnimationFrame(() => floating.hidePopover());
    const { left, top, width, height } = floating.getBoundingClientRect();
    const now = { left: inside(left, width, innerWidth), top: inside(top, height, innerHeight) };
    if (Math.abs(now.left - left) > 1 || Math.abs(now.top - top) > 1) put(floating, now);
  };
  const sizes = new ResizeObserver(settle);
  sizes.observe(floating);
  if (page) sizes.observe(page);
  addEventListener('resize', settle);
  return () => {
    sizes.disconnect();
    removeEventListener('resize', settle);
  };
}

export interface FloatOptions {
  content: Html;
  label: string;
  /** Set before it is placed, since its styles may limit its size. */
  id?: string | undefined;
  look?: 'menu' | 'pop';
  /** Where it opens; a menu within a menu stands beside its line. */
  side?: Side;
  closed?(): void;
}

const focusable = 'a[href], button, input, select, textarea, summary, [contenteditable], [tabindex]';

/** What floats stands at the end of the page: whoever leaves it by Tab goes on from what opened it. */
function leaveByTab(floating: HTMLElement): void {
  floating.addEventListener('keydown', (press) => {
    if (press.key !== 'Tab' || press.defaultPrevented) return;
    const stops = [...floating.querySelectorAll<HTMLElement>(focusable)].filter(
      (one) => one.tabIndex >= 0 && !one.matches(':disabled') && one.checkVisibility(),
    );
    if (!stops.length || document.activeElement === stops.at(press.shiftKey ? 0 : -1)) floating.hidePopover();
  });
}

/** The last press of the pointer or a key, by its number. */
const lastPress: { target?: EventTarget | null; count: number } = { count: 0 };
for (const kind of ['pointerdown', 'keydown'])
  addEventListener(kind, ({ target }) => Object.assign(lastPress, { target, count: lastPress.count + 1 }), { capture: true });
/** The button whose press closed its float: the click that follows must not open it again. */
let shut: { owner: Element; by: number } | undefined;

/** The dialog or card that the last press was in. */
let pressedIn: Element | null = null;

/** Where a double click closes a dialog or a menu, its second half would press what lay behind it. */
function ignoreLateHalf(press: MouseEvent): void {
  if (press.detail < 2) {
    if (press.type === 'mousedown') pressedIn = press.target instanceof Element ? press.target.closest('dialog, [popover]') : null;
  } else if (pressedIn && !pressedIn.matches('[open], :popover-open')) {
    press.preventDefault();
    press.stopImmediatePropagation();
  }
}
for (const kind of ['mousedown', 'click', 'dblclick'] as const) addEventListener(kind, ignoreLateHalf, { capture: true });

/** A press within a frame, such as a mail's, is none in the page: it only takes the focus there. */
function closeFromFrame(): void {
  const frame = document.activeElement;
  if (!(frame instanceof HTMLIFrameElement)) return;
  for (const open of document.querySelectorAll<HTMLElement>('.float:popover-open')) if (!open.contains(frame)) open.hidePopover();
}
// Some browsers name the frame only then.
addEventListener('blur', () => setTimeout(closeFromFrame));

/** Opens a card over the page; Escape or a press elsewhere, also on its own button, closes it and gives the focus back. */
export function openFloat(anchor: Anchor, { content, label, id, look = 'pop', side = 'below', closed }: FloatOptions): HTMLElement {
  const made = document.createElement('div');
  made.className = `${look} float`;
  if (id) made.id = id;
  made.popover = 'auto';
  made.role = look === 'menu' ? 'menu' : 'dialog';
  made.ariaLabel = label;
  made.innerHTML = content.text;
  const owner = anchor instanceof Element ? anchor : undefined;
  if (owner && shut?.owner === owner && shut.by === lastPress.count) return made;
  (owner?.closest<HTMLElement>('[popover]') ?? topmost()).append(made);
  owner?.setAttribute('aria-expanded', 'true');
  const focusAgain = rememberFocus();
  made.addEventListener('beforetoggle', ({ newState }) => {
    if (newState === 'closed' && lastPress.target instanceof Node && owner?.contains(lastPress.target))
      shut = { owner, by: lastPress.count };
  });
  made.addEventListener('toggle', (change) => {
    if (change.newState !== 'closed') return;
    owner?.removeAttribute('aria-expanded');
    letGo();
    made.remove();
    // The browser can't give it back to what was drawn anew meanwhile.
    if (document.activeElement === document.body) focusAgain(document);
    closed?.();
  });
  leaveByTab(made);
  made.showPopover();
  put(made, placeFor(boxOf(anchor), made.getBoundingClientRect(), { width: innerWidth, height: innerHeight }, side));
  const letGo = keepInside(made, owner?.closest('.panel'));
  made.querySelector<HTMLElement>('[autofocus], :is(input, button, [tabindex]):not([disabled])')?.focus();
  return made;
}
