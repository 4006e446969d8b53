import { deedOf } from './focus-again.ts';

/**
 * A field that is left by a press on a button may have its part of the page drawn anew while the mouse still holds that
 * button, and browsers drop the click then. The same button in the new drawing gets it, also where it moved from under the
 * mouse.
 */
let held: HTMLElement | null = null;
let heldAt = { x: 0, y: 0 };

const buttonAt = ({ target }: Event): HTMLElement | null => (target instanceof Element ? target.closest<HTMLElement>('button') : null);
/** Its line, too: of two buttons that remove the third row, each may mean another one. */
const wordsOf = (button: HTMLElement): string => `${deedOf(button)} ${button.textContent} ${button.parentElement?.textContent}`;

const stoodStill = ({ x, y }: PointerEvent): boolean => Math.hypot(x - heldAt.x, y - heldAt.y) < 5;

function movedFrom(words: string): HTMLElement | undefined {
  const same = [...document.querySelectorAll('button')].filter((button) => wordsOf(button) === words && button.checkVisibility());
  return same.length === 1 ? same[0] : undefined;
}

addEventListener(
  'pointerdown',
  (press) => {
    held = press.button === 0 ? buttonAt(press) : null;
    heldAt = { x: press.x, y: press.y };
  },
  { capture: true },
);
addEventListener(
  'pointerup',
  (press) => {
    const [before, now] = [held, buttonAt(press)];
    held = null;
    if (!before || before.isConnected) return;
    const words = wordsOf(before);
    const again = now && wordsOf(now) === words ? now : stoodStill(press) ? movedFrom(words) : undefined;
    if (again) setTimeout(() => again.click());
  },
  { capture: true },
);

/** So long it takes to see that something else has the focus. */
const seenMs = 400;
let entered = { deed: '', at: -Infinity, hasControl: false };

// Whoever presses Enter twice means the first button: by then the focus may be on the yes of a question that nobody has read,
// back on the button that opened the dialog, or on the "Next" of a step that only came.
addEventListener(
  'keydown',
  (press) => {
    const { key, target, timeStamp: at } = press;
    // Whoever presses another key in between, or sent something by Ctrl and Enter, has gone on.
    const hasControl = press.ctrlKey || press.metaKey;
    if (key !== 'Enter' || hasControl !== entered.hasControl) entered.at = -Infinity;
    if (key !== 'Enter' || !(target instanceof HTMLElement)) return;
    const deed = `${deedOf(target)} ${target.textContent}`;
    // Held down, it goes on writing lines, but presses only once.
    const isHeld = press.repeat && (hasControl || !target.closest('textarea, [contenteditable]'));
    const isLate =
      isHeld || (target.matches('button, a, summary') && at - entered.at < seenMs && (deed !== entered.deed || target.matches('.primary')));
    entered = { deed: isLate ? entered.deed : deed, at, hasControl };
    if (!isLate) return;
    press.preventDefault();
    press.stopImmediatePropagation();
  },
  { capture: true },
);

/** What the handler of a dragged row names tells it from the others. */
const gripOf = ({ target }: Event): string | null | undefined =>
  target instanceof Element ? target.closest('[draggable=true]')?.getAttribute('ondragstart') : undefined;
let gripped: string | null | undefined;

addEventListener('pointerdown', (press) => (gripped = gripOf(press)), { capture: true });
addEventListener('pointerup', () => (gripped = undefined), { capture: true });
// Browsers drag what lies under the mouse once it moves. Where rows were drawn anew since the press, that may be another one.
addEventListener(
  'dragstart',
  (drag) => {
    if (!gripped || gripOf(drag) === gripped) return;
    drag.preventDefault();
    drag.stopImmediatePropagation();
  },
  { capture: true },
);
