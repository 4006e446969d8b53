import { on } from '#core/page/handlers.ts';
import { isCovered } from '#core/page/kit/dialog.ts';

/** A record that is at hand has its name by then. */
const nameWait = 400;
let telling: ReturnType<typeof setTimeout> | undefined;

/** Tells a screen reader, which hears nothing of a screen that changes, and the list of windows which page has come into view. */
export function tellPage(): void {
  clearTimeout(telling);
  telling = setTimeout(() => {
    if (isCovered()) return;
    const [line, name] = [document.getElementById('pageShown'), on._navLocLabel(on._navCur)];
    if (line && line.textContent !== name) line.textContent = name;
    on._zvWinTitle?.(name);
  }, nameWait);
}
