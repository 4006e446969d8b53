/**
 * Many people click twice on all there is. What the first click does may take a row away or open another page before the
 * second one comes, which would then press the next row, or whatever lies there: it counts only for what the first one meant.
 */
import { deedOf } from './focus-again.ts';

const controls = 'button, a, summary, label, select, input, [onclick]';
const typedOn = 'input:not([type=checkbox], [type=radio], [type=button], [type=submit]), textarea, [contenteditable]';
/** So long it takes to see that something else is there. */
const seenMs = 400;

interface Pressed {
  /** With its line, by which one of many alike is known. */
  words: string;
  /** The function that it calls. */
  calls: string;
}

function describe(control: Element): Pressed {
  const line = (control.closest('label') ?? control).parentElement;
  const [calls = ''] = /^\w*/.exec(control.getAttribute('onclick') ?? control.getAttribute('onchange') ?? '') ?? [];
  return { words: `${deedOf(control)} ${control.textContent} ${line?.textContent}`, calls };
}

function pressedAt(target: Element): Pressed {
  const control = target.closest(controls);
  if (!control) return { words: target.textContent, calls: '' };
  return describe((control instanceof HTMLLabelElement && control.control) || control);
}

/** The last click that counted, and the others of its kind that were there. */
let meant: Pressed & { at: number; others: Set<string> } = { words: '', calls: '', at: -Infinity, others: new Set() };
let isLate = false;

/** A button that counts or turns pages says something else after each press, and is still the one that was meant. */
function isAnother({ words, calls }: Pressed): boolean {
  return words !== meant.words && (!calls || calls !== meant.calls || meant.others.has(words));
}

function note({ target, detail, timeStamp: at }: MouseEvent): void {
  if (!(target instanceof Element)) return;
  const now = pressedAt(target);
  isLate = detail > 1 && at - meant.at < seenMs && !target.closest(typedOn) && isAnother(now);
  if (isLate) return;
  const alike = now.calls ? document.querySelectorAll(`[onclick^="${now.calls}("], [onchange^="${now.calls}("]`) : [];
  meant = { ...now, at, others: new Set([...alike].map((one) => describe(one).words)) };
}

for (const kind of ['mousedown', 'click', 'dblclick'] as const)
  addEventListener(
    kind,
    (press) => {
      if (kind === 'mousedown') note(press);
      if (!isLate || press.detail < 2) return;
      press.preventDefault();
      press.stopImmediatePropagation();
    },
    { capture: true },
  );
