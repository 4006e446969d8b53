import type { Html } from '#core/page/html.ts';
import { type Anchor, openFloat, openMenu, type MenuEntry } from '#core/page/kit.ts';
import { linkedWords } from '../../shared/text.ts';

export const composerBody = 'inbCmpBody2';

export function byId<Type extends HTMLElement = HTMLElement>(id: string): Type | null {
  return document.getElementById(id) as Type | null;
}

/** HTML as elements that are not in the page: nothing in them loads or runs. */
export function inert(content: string): HTMLElement {
  const { body } = document.implementation.createHTMLDocument('');
  body.innerHTML = content;
  return body;
}

/** The colours of the theme's words, as the browser writes them out. */
function themeInks(): Set<string> {
  const theme = getComputedStyle(document.body);
  const inks = ['--text', '--muted'].map((name) => {
    const { style } = document.createElement('span');
    style.color = theme.getPropertyValue(name);
    return style.color;
  });
  return new Set([theme.color, ...inks.filter(Boolean)]);
}

/**
 * Takes the theme's look off some elements, for light words can't be read on a mail's white sheet. What is copied from the app
 * brings it along, and the browser writes it out where lines of two looks become one.
 */
export function withoutTheme(body: HTMLElement): HTMLElement {
  const styled = body.querySelectorAll<HTMLElement>('[style]:not([data-zvquote] *)');
  if (!styled.length) return body;
  const inks = themeInks();
  const { fontFamily } = getComputedStyle(document.body);
  for (const { style } of styled) {
    if (!inks.has(style.color) && style.fontFamily !== fontFamily) continue;
    for (const name of ['color', 'background-color', 'font-family', 'font-size', 'font-weight']) style.removeProperty(name);
  }
  return body;
}

/** Lines that become one stay as they were typed: with colours of its own, the text would turn its editor into a white sheet. */
export function joinPlainly(typed: Event): void {
  const { target } = typed;
  if (typed instanceof InputEvent && target instanceof HTMLElement && target.matches('[contenteditable=true]')) withoutTheme(target);
}

/**
 * What was written in an editor as a mail carries it: without the theme's look, its web addresses as links, and its pictures no
 * wider than the reader's window. The browser drops that bound as it inserts them, for the editor's style sheet has it too.
 */
export function _mailAsWritten(content: string): string {
  const body = withoutTheme(inert(content));
  for (const { style } of body.querySelectorAll<HTMLElement>('img:not([data-zvquote] *)')) style.maxWidth ||= '100%';
  const walker = body.ownerDocument.createTreeWalker(body, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) texts.push(walker.currentNode as Text);
  for (const text of texts) {
    const linked = text.parentElement?.closest('a, [data-zvquote]') ? '' : linkedWords(text.data);
    if (linked.includes('<a ')) text.replaceWith(...inert(linked).childNodes);
  }
  return body.innerHTML;
}

export function currentRange(): Range | null {
  const selection = getSelection();
  return selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : null;
}

export function select(range: Range): void {
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(range);
}

/** Puts the caret where the writing ends: above the signature and the quote, where there are any. */
export function caretAtEnd(editor: HTMLElement): void {
  const below = editor.querySelector(':scope > :is([data-zv-sig], [contenteditable=false])');
  const range = document.createRange();
  range.selectNodeContents(editor);
  if (below) range.setEndBefore(below);
  range.collapse(false);
  editor.focus();
  select(range);
}

/** Remembers behind which letter the caret stands; the answer puts it there again once the text around it was built anew. */
export function rememberCaret(): () => void {
  const range = currentRange();
  const editor = range?.startContainer.parentElement?.closest('[contenteditable=true]');
  if (!range?.collapsed || !editor || !(range.startContainer instanceof Text) || !range.startOffset) return () => {};
  range.setStart(editor, 0);
  let left = range.toString().length;
  return () => {
    const texts = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
    for (let text = texts.nextNode(); text instanceof Text; text = texts.nextNode()) {
      if (left <= text.length) return getSelection()?.collapse(text, left);
      left -= text.length;
    }
  };
}

/** Gives an editor the focus back, with the selection that it had before a popover took it. */
export function focusAt(editor: HTMLElement, range: Range | null): void {
  if (!range || !editor.contains(range.commonAncestorContainer)) return caretAtEnd(editor);
  editor.focus();
  select(range);
}

export function announceInput(editor: HTMLElement | null): void {
  editor?.dispatchEvent(new Event('input', { bubbles: true }));
}

export function closePopover(id: string): void {
  const open = byId(id);
  if (open?.matches(':popover-open')) open.hidePopover();
  open?.remove();
}

/** A popover of which there is one at a time. */
export function openPopover(id: string, anchor: Anchor, label: string, content: Html): HTMLElement {
  closePopover(id);
  return openFloat(anchor, { label, content, id });
}

export function openOneMenu(id: string, anchor: Anchor, label: string, entries: MenuEntry[]): HTMLElement {
  closePopover(id);
  return openMenu(anchor, entries, label, 'below', id);
}

/** The signature of the mail that is written; a quoted one may hold its own. */
export function signatureIn(editor: Element): Element | null {
  return editor.querySelector('[data-zv-sig]:not([contenteditable=false] *)');
}

/**
 * A signature begins with an empty line. Who writes there, or on below a picture or a table that ended their words, writes no
 * signature: the caret gets a line of its own above it.
 */
export function leaveSignature(): void {
  const range = currentRange();
  const signature = range?.collapsed && !range.startOffset ? range.startContainer : null;
  if (!(signature instanceof Element && signature.matches('[data-zv-sig]') && signature.firstChild?.nodeName === 'BR')) return;
  const [line, before] = [document.createElement('div'), signature.previousSibling];
  signature.before(line);
  line.append(before instanceof HTMLBRElement ? before : document.createElement('br'));
  const start = document.createRange();
  start.setStart(line, 0);
  select(start);
}
