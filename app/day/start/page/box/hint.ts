/** What the chat box says of itself under the stage, and the hints that stand in it until it is left. */
import { on } from '#core/page/handlers.ts';
import { openWalkthrough } from '../stage/walkthroughs.ts';

const usual = 'Type here to do anything, find anything and get work done.';
const hints: Partial<Record<string, string>> = {
  'update ': 'Type who or what you are updating, then pick it. The update opens here.',
  'bring up ': 'Type a name, then pick it.',
  'bring up company ': 'Type the name of a company, then pick it.',
};

let hint = '';
/** What goes before the name that is typed next, while a hint stands for it. */
let prefix = '';

const chatBox = (): HTMLTextAreaElement | null => document.querySelector('#dashInput');

/** Whether the next record that is picked is the one to update. */
export const isUpdating = (): boolean => prefix === 'update ';
/** Whether the box was readied for a name, and not left since. */
export const awaitsName = (): boolean => prefix !== '';

export function lineOfBox(): string {
  return hint || openWalkthrough()?.hint || usual;
}

export function endHint(): void {
  prefix = '';
  if (!hint) return;
  hint = '';
  on._zvChatSetInputMode();
}

/** Ends the hint with the text that answers it, and gives what that text goes on from. */
export function takePrefix(): string {
  const taken = prefix;
  endHint();
  return taken;
}

/** Readies the chat box for a name: with a hint where there is one, else with the words that come before it. */
export function _zvsFocus(words: string): void {
  const box = chatBox();
  if (!box) return;
  hint = hints[words] ?? '';
  prefix = hint && words;
  box.value = hint ? '' : words;
  on._zvChatSetInputMode();
  box.focus({ preventScroll: true });
  const frame = document.getElementById('dashInputBox');
  frame?.getAnimations().forEach((one) => one.cancel());
  const still = matchMedia('(prefers-reduced-motion: reduce)').matches;
  if (hint && !still) frame?.animate({ opacity: [1, 0.55, 1] }, { duration: 900, iterations: 2 });
}

/** Gives the box the focus as the home page comes up, unless somebody types elsewhere. */
export function focusBox(): void {
  const box = chatBox();
  const active = document.activeElement;
  const isTyping = active instanceof HTMLElement && active.matches('input, textarea, select, [contenteditable], dialog *');
  if (box?.closest('#zvStartBar') && box.checkVisibility() && !isTyping) box.focus({ preventScroll: true });
}

// A press on the box's own buttons, such as Send, doesn't leave it.
addEventListener('focusout', ({ target, relatedTarget }) => {
  const frame = document.getElementById('dashInputBox');
  if (frame?.contains(target as Node) && !frame.contains(relatedTarget as Node | null)) endHint();
});
