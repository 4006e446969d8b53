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
  /** What it does: alike for the same button of every row. */
  does: string;
  /** With its line, by which one of many alike is known. */
  words: string;
}

const callOf = (control: Element): string =>
  /^\w*/.exec(control.getAttribute('onclick') ?? control.getAttribute('onchange') ?? '')?.[0] ?? '';
const ownWords = (control: Element): string => `${deedOf(control)} ${control.textContent}`;
const withLine = (control: Element): string => `${ownWords(control)} ${(control.closest('label') ?? control).parentElement?.textContent}`;

function controlAt(target: Element): Element | null {
  const control = target.closest(controls);
  return (control instanceof HTMLLabelElement && control.control) || control;
}

/** The controls of the page that do the same, such as that of every row. */
function alike(control: Element): Element[] {
  const call = callOf(control);
  if (call) return [...document.querySelectorAll(`[onclick^="${call}("], [onchange^="${call}("]`)];
  const own = ownWords(control);
  return [...document.querySelectorAll(control.localName)].filter((one) => !callOf(one) && ownWords(one) === own);
}

/** The last click that counted, and the others of its kind that were there. */
let meant: Pressed & { at: number; others: Set<string> } = { does: '', words: '', at: -Infinity, others: new Set() };
let isLate = false;

/** A button that counts or turns pages says something else after each press, and is still the one that was meant. */
function isAnother({ does, words }: Pressed): boolean {
  return words !== meant.words && (does !== meant.does || meant.others.has(words));
}

function note({ target, detail, timeStamp: at }: MouseEvent): void {
  if (!(target instanceof Element)) return;
  const control = controlAt(target);
  const words = control ? withLine(control) : target.textContent;
  const does = control ? callOf(control) || ownWords(control) : words;
  // A filled button does the one thing that its dialog is for, or leads to a step that nobody has read yet.
  const isMeantOnce = control?.matches('.primary') || (!target.closest(typedOn) && isAnother({ does, words }));
  isLate = detail > 1 && at - meant.at < seenMs && isMeantOnce;
  if (!isLate) meant = { does, words, at, others: new Set(control && alike(control).map(withLine)) };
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
