import { deedOf, focusable, goOnAt, rememberFocus, waysIn } from './focus-again.ts';
import { followPages, goOnInPage } from './panels.ts';

/** So long may the work that a press sets off take until it has drawn the page anew. */
const patienceMs = 10_000;
/** The page is looked at once it has stood still for a moment. */
const stillMs = 50;
/** What was pressed may come back a little later, when the answer to the press is there. */
const goneMs = 300;
let leave = (): void => {};
let pages = 0;
followPages(() => pages++);

/** So many controls on either side are looked for once one is gone. */
const nearby = 40;

/**
 * Remembers what stands around the focus. Once that is gone, such as the row that was done with, the answer leads to what
 * came next to it, or to the beginning of what took its place.
 */
function rememberAround(): () => void {
  const focused = document.activeElement;
  const whole = focused?.closest('.panel, dialog, [popover]');
  if (!focused || !whole) return () => {};
  const boxes: Element[] = [];
  for (let box = focused.parentElement; box && box !== whole; box = box.parentElement) boxes.push(box);
  const all = [...whole.querySelectorAll<HTMLElement>(focusable)].filter(({ tabIndex }) => tabIndex >= 0);
  const at = all.indexOf(focused as HTMLElement);
  const near = [...all.slice(at + 1, at + 1 + nearby), ...all.slice(Math.max(0, at - nearby), at).toReversed()];
  const deeds = near.map(deedOf);
  const nearestOf = (ways: HTMLElement[]): HTMLElement | undefined => {
    const now = Map.groupBy(ways, deedOf);
    for (const [place, one] of near.entries()) {
      const [same, another] = now.get(deeds[place] ?? '') ?? [];
      if (ways.includes(one)) return one;
      if (same && !another) return same;
    }
    return undefined;
  };
  return () => {
    if (focused.checkVisibility()) return;
    for (const box of [...boxes, whole]) {
      const ways = waysIn(box.isConnected ? box : null).filter(({ tabIndex }) => tabIndex >= 0);
      const next = nearestOf(ways) ?? (box === whole ? undefined : ways[0]);
      if (!next) continue;
      return goOnAt(next);
    }
  };
}

interface Place {
  focusAgain: (root: ParentNode) => void;
  goOn(): void;
}
const placeNow = (): Place => ({ focusAgain: rememberFocus(), goOn: rememberAround() });
/** Where somebody worked before they turned to a notice, which often offers to take that back. */
let atWork: Place = { focusAgain() {}, goOn() {} };

/** Whoever presses by keyboard goes on from there. */
function stay(press: Event): void {
  const pressed = press.target as Element & Partial<HTMLInputElement>;
  // The button that asked for a file is what was pressed.
  if (pressed.type === 'file') return;
  leave();
  const isNotice = pressed.closest('.toast') !== null;
  // A mouse counts its clicks.
  const byKeyboard = press.type === 'change' || (press as MouseEvent).detail === 0;
  if (byKeyboard && pressed.contains(document.activeElement)) keepPlace(isNotice);
  else if (!isNotice) atWork = { focusAgain: rememberFocus(), goOn() {} };
}

/**
 * Follows what comes of a key that was pressed: the focus comes back to what has it now, where that is drawn anew or
 * disabled for a while, and goes on to what is next to it, where it was taken away. Left alone, the next Tab would begin at
 * the top of the page. From a notice it goes back to where the user was before.
 */
export function keepPlace(isNotice = false): void {
  leave();
  let [place, still] = [isNotice ? atWork : placeNow(), 0];
  atWork = place;
  const page = pages;
  const isLost = (): boolean => document.activeElement === document.body;
  const goOn = (): void => {
    if (!isLost()) return;
    // On another page one begins at its top.
    if (page === pages) place.goOn();
    else goOnInPage();
  };
  const look = (): void => {
    if (isLost()) place.focusAgain(document);
    if (isLost()) still = window.setTimeout(goOn, goneMs);
  };
  const watch = new MutationObserver(() => {
    clearTimeout(still);
    still = window.setTimeout(look, stillMs);
  });
  // A menu gives the focus back to its button before its work begins.
  const moved = ({ target }: Event): void => {
    if (!(target as Element).closest('.toast') && !(target as Element).matches('.panel')) atWork = place = placeNow();
  };
  // A file is chosen outside the page, in any time.
  const giveUp = (): void => (document.hasFocus() ? leave() : wait());
  const wait = (): void => void (end = window.setTimeout(giveUp, patienceMs));
  let end = 0;
  wait();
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
