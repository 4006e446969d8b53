import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { keep, kept } from '#core/page/kept.ts';
import { _zvZfix } from '#core/page/page-zoom.ts';

const storedUnder = 'zovira_pagechips_pos';
/** A pointer that moved less than this has pressed, not dragged. */
const dragFrom = 4;

/** The distance of the page's chips from the window's right and bottom edges. */
interface Corner {
  right: number;
  bottom: number;
}

function storedCorner(): Corner | undefined {
  try {
    const { right, bottom } = JSON.parse(kept(storedUnder) ?? '') as Corner;
    return Number.isFinite(right) && Number.isFinite(bottom) ? { right, bottom } : undefined;
  } catch {
    return undefined;
  }
}

function stack(): HTMLElement {
  const found = document.getElementById('zvChatStack');
  if (found) return found;
  const made = document.createElement('div');
  made.id = 'zvChatStack';
  made.innerHTML = html`<button type="button" id="zvChatLaunch" class="launch" aria-label="Ask zovira" onclick="${call('_zvChatOpen')}">
    ${icon('message')}<b id="zvChatDot" class="count" hidden></b>
  </button>`.text;
  document.body.append(made);
  _zvChipDragWire(made.firstElementChild as HTMLElement);
  return made;
}

/** Takes in the page's chips and puts everything where the user moved it, never out of the window. */
export function _zvChatStackSync(): void {
  const whole = stack();
  for (const chip of document.querySelectorAll<HTMLElement>('body > [data-page-chip]')) {
    whole.insertBefore(chip, document.getElementById('zvChatLaunch'));
    // One that hands out a file is dragged for that.
    if (!chip.draggable) _zvChipDragWire(chip);
  }
  const corner = storedCorner();
  if (!corner) return void Object.assign(whole.style, { right: '', bottom: '' });
  const inside = (at: number, length: number, most: number): string => `${_zvZfix(Math.max(4, Math.min(at, most - length - 4)))}px`;
  const { width, height } = whole.getBoundingClientRect();
  whole.style.right = inside(corner.right, width, innerWidth);
  whole.style.bottom = inside(corner.bottom, height, innerHeight);
}

/** The launcher shows wherever the chat itself does not. What the assistant answered is read there, and rings no more. */
export function _zvChatLauncherSync(): void {
  const [isHome, chat] = [on._zvChatHomeShowing(), on._ZV_CHAT];
  if (isHome && on._zvChatAiHtml === null) {
    chat.unread -= chat.kinds['reply'] ?? 0;
    chat.kinds['reply'] = 0;
  }
  stack().hidden = isHome || chat.open;
  on._zvChatBadgeRender();
}

function follow(press: PointerEvent, chip: HTMLElement): void {
  const { right, bottom } = stack().getBoundingClientRect();
  const start = { right: Math.round(innerWidth - right), bottom: Math.round(innerHeight - bottom) };
  const over = new AbortController();
  let isDrag = false;
  const move = (now: PointerEvent): void => {
    const [x, y] = [now.clientX - press.clientX, now.clientY - press.clientY];
    isDrag ||= Math.abs(x) >= dragFrom || Math.abs(y) >= dragFrom;
    if (!isDrag) return;
    keep(storedUnder, JSON.stringify({ right: start.right - x, bottom: start.bottom - y }));
    on._zvChatStackSync();
  };
  const stop = (): void => {
    over.abort();
    if (!isDrag) return;
    const swallow = (click: Event): void => {
      click.stopImmediatePropagation();
      click.preventDefault();
    };
    chip.addEventListener('click', swallow, { capture: true });
    setTimeout(() => chip.removeEventListener('click', swallow, { capture: true }));
  };
  const { signal } = over;
  chip.setPointerCapture(press.pointerId);
  chip.addEventListener('pointermove', move, { signal });
  chip.addEventListener('pointerup', stop, { signal });
  chip.addEventListener('pointercancel', stop, { signal });
}

/** Makes a chip of the page one that can be dragged out of the way, with all that stand by it. */
export function _zvChipDragWire(chip: HTMLElement): void {
  chip.addEventListener('pointerdown', (press) => press.button === 0 && follow(press, chip));
  chip.addEventListener('dblclick', () => {
    localStorage.removeItem(storedUnder);
    on._zvChatStackSync();
  });
  chip.title += ' — drag to move it out of the way, double-click to put it back';
}

addEventListener('resize', () => {
  if (document.getElementById('zvChatStack')) on._zvChatStackSync();
});
