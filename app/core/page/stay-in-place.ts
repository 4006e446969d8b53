import { rememberAround, rememberFocus } from './focus-again.ts';
import { followPages } from './panels.ts';

/** So long may the work that a press sets off take until it has drawn the page anew. */
const patienceMs = 10_000;
/** The page is looked at once it has stood still for a moment. */
const stillMs = 50;
/** What was pressed may come back a little later, when the answer to the press is there. */
const goneMs = 300;
let leave = (): void => {};
let pages = 0;
followPages(() => pages++);

/**
 * Whoever presses by keyboard goes on from there: the focus comes back to what had it, where the press has that drawn anew
 * or disabled for a while, and goes on to what is next to it, where the press took it away. Left alone, the next Tab would
 * begin at the top of the page.
 */
function stay(press: Event): void {
  leave();
  // A mouse counts its clicks.
  const byKeyboard = press.type === 'change' || (press as MouseEvent).detail === 0;
  if (!byKeyboard || !(press.target as Element).contains(document.activeElement)) return;
  let [focusAgain, goOn, still] = [rememberFocus(), rememberAround(), 0];
  const page = pages;
  const isLost = (): boolean => document.activeElement === document.body;
  const look = (): void => {
    if (isLost()) focusAgain(document);
    // On another page one begins at its top.
    if (isLost()) still = window.setTimeout(() => isLost() && page === pages && goOn(), goneMs);
  };
  const watch = new MutationObserver(() => {
    clearTimeout(still);
    still = window.setTimeout(look, stillMs);
  });
  // A menu gives the focus back to its button before its work begins.
  const moved = (): void => void ([focusAgain, goOn] = [rememberFocus(), rememberAround()]);
  const end = setTimeout(() => leave(), patienceMs);
  addEventListener('focusin', moved);
  watch.observe(document.body, { subtree: true, childList: true, attributes: true, attributeFilter: ['disabled'] });
  leave = () => {
    watch.disconnect();
    removeEventListener('focusin', moved);
    clearTimeout(still);
    clearTimeout(end);
    leave = () => {};
  };
}

for (const set of ['click', 'change']) addEventListener(set, stay, { capture: true });
for (const next of ['keydown', 'pointerdown']) addEventListener(next, () => leave(), { capture: true });
