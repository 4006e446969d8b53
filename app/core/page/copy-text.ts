import type { Html } from './html.ts';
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

/** Tells those who follow the clipboard, as the browser does only of what the user copies with its own command. */
const tellCopied = (): boolean => dispatchEvent(new Event('copy'));

/** Puts a text on the clipboard; false when it can't be. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text);
    tellCopied();
    return true;
  } catch {
    return copyThroughBox(text);
  }
}

/** Puts a text with its formatting on the clipboard, as mail and chat programs take it; false when it can't be. */
export async function copyRich(rich: Html, plain: string): Promise<boolean> {
  const flavour = (type: string, text: string): Blob => new Blob([text], { type });
  try {
    await navigator.clipboard.write([
      new ClipboardItem({ 'text/html': flavour('text/html', rich.text), 'text/plain': flavour('text/plain', plain) }),
    ]);
    tellCopied();
    return true;
  } catch {
    return copyThroughPage(rich);
  }
}

function copyThroughPage(rich: Html): boolean {
  const place = Object.assign(document.createElement('div'), { contentEditable: 'true', className: 'unseen', innerHTML: rich.text });
  topmost().append(place);
  const selection = getSelection();
  selection?.selectAllChildren(place);
  try {
    return document.execCommand('copy');
  } catch {
    return false;
  } finally {
    selection?.removeAllRanges();
    place.remove();
  }
}
