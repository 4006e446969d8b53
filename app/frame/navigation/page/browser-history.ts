// In a browser, its own Back and Forward go over the window's stops: otherwise Back would leave the app from every page, and the
// server ends soon after its last window.
import { isSame, type Stop } from './stop.ts';

/** What the browser keeps of a stop; `at` counts the stops before it. */
interface Entry {
  at: number;
  stop: Stop;
}
const entryOf = (state: { zvEntry?: Entry } | null): Entry | undefined => state?.zvEntry;

/** A frame shares its history with the window around it, which is asked alone. */
const isOwn = self === top;
let at = entryOf(history.state)?.at ?? 0;
/** The browser has gone first, and the window goes along. */
let isBehind = false;

/** The window goes to a stop, from another one unless it is its first. After a reload that is the one where the browser stands. */
export function noteInBrowser(stop: Stop, isNext: boolean): void {
  const entry = entryOf(history.state);
  if (!isOwn || isSame(entry?.stop, stop)) return;
  if (isNext) history.pushState({ zvEntry: { at: ++at, stop } }, '');
  else if (!entry) history.replaceState({ zvEntry: { at, stop } }, '');
}

/** The window went back or forward by itself, and the browser goes along. */
export function followInBrowser(step: 1 | -1): void {
  if (!isOwn || isBehind || at + step < 0) return;
  at += step;
  history.go(step);
}

interface Steps {
  back(): boolean;
  forward(): boolean;
  /** Opens a stop of before a reload, which the window itself no longer knows. */
  open(stop: Stop): boolean;
}

export function watchBrowser({ back, forward, open }: Steps): void {
  addEventListener('popstate', ({ state }) => {
    const entry = entryOf(state);
    const steps = (entry?.at ?? 0) - at;
    // The page behind a question waits.
    if (steps && document.querySelector('dialog:modal')) return history.go(-steps);
    at += steps;
    isBehind = true;
    for (let left = Math.abs(steps); left > 0; left -= 1) if (!(steps < 0 ? back() : forward()) && entry) open(entry.stop);
    isBehind = false;
  });
}
