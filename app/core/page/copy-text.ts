import { topmost } from './kit/float.ts';

/** The page's own copy command, for when the clipboard refuses, as it does while the window has no focus. */
function copyThroughBox(text: string): boolean {
  const before = document.activeElement;
  const box = Object.assign(document.createElement('textarea'), { value: text, readOnly: true, className: 'unseen', ariaHidden: 'true' });
  topmost().append(box);
  box.select();
  try {
    return document.execCommand('copy');
  } catch {
    return false;
  } finally {
    box.remove();
    if (before instanceof HTMLElement) before.focus({ preventScroll: true });
  }
}

/** Puts a text on the clipboard; false when it can't be. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    return true;
  } catch {
    return copyThroughBox(text);
  }
}
