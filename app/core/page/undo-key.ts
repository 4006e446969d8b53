import { latinKey } from './latin-key.ts';
import { onMac } from './on-mac.ts';

/** What the key for Undo would otherwise take back. */
const typedIn = 'input:not([type=checkbox], [type=radio]), textarea, select, [contenteditable]';

/** A toast is gone before anybody gets there by Tab: the key for Undo presses the button of the latest one. */
function undoByKey(press: KeyboardEvent): void {
  const isUndo = latinKey(press) === 'z' && (onMac ? press.metaKey : press.ctrlKey) && !press.shiftKey && !press.altKey;
  if (!isUndo || press.defaultPrevented || (press.target instanceof Element && press.target.closest(typedIn))) return;
  const offered = [...document.querySelectorAll<HTMLElement>('.toast:not([hidden], .out) .acts button')];
  const undo = offered.findLast(({ textContent }) => textContent.startsWith('Undo'));
  if (!undo) return;
  press.preventDefault();
  undo.click();
}

addEventListener('keydown', undoByKey);
