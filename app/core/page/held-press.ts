import { deedOf } from './focus-again.ts';

/**
 * A field that is left by a press on a button may have its part of the page drawn anew while the mouse still holds that
 * button, and browsers drop the click then. The same button in the new drawing gets it.
 */
let held: HTMLElement | null = null;

const buttonAt = ({ target }: Event): HTMLElement | null => (target instanceof Element ? target.closest<HTMLElement>('button') : null);
/** Its line, too: of two buttons that remove the third row, each may mean another one. */
const wordsOf = (button: HTMLElement): string => `${deedOf(button)} ${button.textContent} ${button.parentElement?.textContent}`;

addEventListener('pointerdown', (press) => (held = press.button === 0 ? buttonAt(press) : null), { capture: true });
addEventListener(
  'pointerup',
  (press) => {
    const [before, now] = [held, buttonAt(press)];
    held = null;
    if (before && now && !before.isConnected && wordsOf(before) === wordsOf(now)) setTimeout(() => now.click());
  },
  { capture: true },
);
