import { on } from '#core/page/handlers.ts';
import { _navGoBack, _navGoFwd } from './history.ts';

/** How far two fingers travel before the window moves, and the pause that ends a gesture. */
const reach = 140;
const pauseMs = 400;

const gesture = { distance: 0, last: -Infinity, navigated: false };

function restart(): void {
  gesture.distance = 0;
  gesture.navigated = false;
}

/** Whether something under the pointer scrolls sideways itself. */
function scrollsSideways(target: EventTarget | null): boolean {
  for (let at = target instanceof Element ? target : null; at && at !== document.body; at = at.parentElement) {
    if (at.scrollWidth > at.clientWidth + 4 && /auto|scroll/.test(getComputedStyle(at).overflowX)) return true;
  }
  return false;
}

function swipe(wheel: WheelEvent): void {
  // The page behind a question waits.
  if (document.querySelector('dialog:modal')) return restart();
  if (Math.abs(wheel.deltaX) <= 1.6 * Math.abs(wheel.deltaY) || scrollsSideways(wheel.target)) return restart();
  if (wheel.timeStamp - gesture.last > pauseMs) restart();
  gesture.last = wheel.timeStamp;
  if (gesture.navigated) return;
  gesture.distance += wheel.deltaX;
  if (Math.abs(gesture.distance) < reach) return;
  const back = gesture.distance < 0;
  Object.assign(gesture, { distance: 0, navigated: true });
  on._navReplaying = true;
  try {
    if (back ? _navGoBack() : _navGoFwd()) _navSwipeFlash(back);
  } finally {
    on._navReplaying = false;
  }
}

/** A short arrow at the edge that the window came from. */
export function _navSwipeFlash(back: boolean): void {
  const flash = document.createElement('div');
  flash.className = back ? 'swipe-flash' : 'swipe-flash end';
  flash.ariaHidden = 'true';
  flash.textContent = back ? '‹' : '›';
  document.body.append(flash);
  requestAnimationFrame(() => flash.classList.add('in'));
  setTimeout(() => flash.classList.remove('in'), 320);
  setTimeout(() => flash.remove(), 520);
}

export function watchSwipes(): void {
  addEventListener('wheel', swipe, { passive: true });
}
