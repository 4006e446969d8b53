/** What every rich-text editor does. Changes go through the browser's editing commands, so that Undo knows them. */
import { cleanHtml } from '#core/page/clean-html.ts';
import { call, event } from '#core/page/handlers.ts';
import { attributes, html } from '#core/page/html.ts';
import { _zvAskFormP } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { _inboxTextToHtml, completeAddress } from '../../shared/text.ts';
import {
  _mailAsWritten,
  byId,
  caretAtEnd,
  closePopover,
  currentRange,
  focusAt,
  leaveSignature,
  openPopover,
  rememberCaret,
} from './dom.ts';
import { pastedHtml, withStylesInline } from './pasted.ts';

export function _rteSanitizeHtml(content: string): string {
  return cleanHtml(content).text;
}

/** The id of the textarea that holds an editor's HTML; empty for an editor without one. */
export function sourceOf(editorId: string): string {
  const known = { fuBodyRte: 'fuBody', engRte: 'engBody', scheduleEditRte: 'scheduleEditBody' }[editorId];
  return known ?? (editorId.includes('OneoffRte') ? editorId.replace('OneoffRte', 'OneoffHtml') : '');
}

export function _rteSyncToTextarea(editorId: string, textareaId: string): void {
  const [editor, source] = [byId(editorId), byId<HTMLTextAreaElement>(textareaId)];
  if (editor && source) source.value = _rteSanitizeHtml(_mailAsWritten(editor.innerHTML));
}

/** Tells the form around an editor that its body is another now; it draws its preview then. */
function changed(inside: HTMLElement): void {
  inside.dispatchEvent(new Event('rte-change', { bubbles: true }));
}

/** After each change in an editor: its textarea follows. */
export function _rteEdited(editorId: string): void {
  const editor = byId(editorId);
  if (!editor) return;
  _rteSyncToTextarea(editorId, sourceOf(editorId));
  changed(editor);
}

const fromSource = ({ value }: HTMLTextAreaElement): string => _rteSanitizeHtml(withStylesInline(value));

/** After each change in the source view: the hidden editor follows, for that is what gets sent. */
export function _rteSourceEdited(editorId: string): void {
  const [editor, source] = [byId(editorId), byId<HTMLTextAreaElement>(sourceOf(editorId))];
  if (!editor || !source) return;
  editor.innerHTML = fromSource(source);
  changed(editor);
}

/** Puts a whole body into an editor and its textarea. */
export function _rteSetHtml(editorId: string, content: string): void {
  const editor = byId(editorId);
  if (editor) editor.innerHTML = _rteSanitizeHtml(content);
  _rteEdited(editorId);
}

export function run(command: string, value?: string): void {
  if (command.startsWith('insert')) leaveSignature();
  // Browsers put the caret before the line that they make an entry of a list.
  const caretAgain = command.endsWith('List') ? rememberCaret() : undefined;
  document.execCommand(command, false, value || undefined);
  caretAgain?.();
}

/** Runs an editing command in the editor that is named first, or, when a command comes first, where the focus is. */
export function _rteCmd(first: string, second?: string, third?: string): void {
  const editor = byId(first);
  if (!editor?.isContentEditable) return run(first, second);
  editor.focus();
  run(second ?? '', third);
  _rteEdited(first);
}

export function _rteFormat(editorId: string, tag: string): void {
  if (tag && byId(editorId)) _rteCmd(editorId, 'formatBlock', tag);
}

/** For the mouse-down of a toolbar's button: the editor keeps its focus and its selection. */
export function _rteKeepFocus(press: Event): void {
  press.preventDefault();
}

/** Nothing can be written in the quoted history: a press on it leads to the end of the writer's own words, so that typing goes there. */
export function _rteLeaveQuote({ currentTarget }: Event): void {
  const range = currentRange();
  const at = range?.startContainer;
  const quote = (at instanceof Element ? at : at?.parentElement)?.closest('[data-zvquote]');
  if (range?.collapsed && quote) caretAtEnd(currentTarget as HTMLElement);
}

const swatches = {
  Black: '#111111',
  Red: '#ef4444',
  Amber: '#f59e0b',
  Green: '#10b981',
  Blue: '#3b82f6',
  Purple: '#a855f7',
  Pink: '#ec4899',
  Grey: '#6b7280',
};
let coloured: Range | null = null;

export function _rteColorPick(press: MouseEvent, isHighlight: boolean): void {
  press.preventDefault();
  press.stopPropagation();
  coloured = currentRange();
  const swatch = ([name, colour]: [string, string]) =>
    html`<button${attributes({
      type: 'button',
      'aria-label': name,
      style: `background:${colour}`,
      onmousedown: call('_rteKeepFocus', event),
      onclick: call('_rteColorSet', colour, isHighlight),
    })}></button>`;
  const anchor = press.currentTarget instanceof Element ? press.currentTarget : { clientX: press.clientX, clientY: press.clientY + 4 };
  openPopover('zvRtePop', anchor, 'Color', html`<div class="rte-swatches">${Object.entries(swatches).map(swatch)}</div>`);
}

export function _rteColorSet(colour: string, isHighlight: boolean): void {
  closePopover('zvRtePop');
  const editor = editableAround(coloured?.commonAncestorContainer);
  if (!editor) return;
  focusAt(editor, coloured);
  _rteCmd(isHighlight ? 'hiliteColor' : 'foreColor', colour);
}

export async function _rteInsertImage(editorId: string): Promise<void> {
  const editor = byId(editorId);
  if (!editor) return;
  editor.focus();
  const range = currentRange();
  const fields = [
    { key: 'url', label: 'Image URL', value: 'https://' },
    { key: 'alt', label: 'Alt text (optional)' },
  ];
  const typed = await _zvAskFormP('Insert image', fields, { ok: 'Insert' });
  const address = typed?.['url']?.trim();
  if (!address || address === 'https://') return;
  focusAt(editor, range);
  const src = address.startsWith('data:image/') ? address : completeAddress(address);
  run('insertHTML', html`<img src="${src}" alt="${typed?.['alt']}" style="max-width:100%;height:auto;display:block;margin:8px 0">`.text);
  _rteEdited(editorId);
}

/** Switches between the editor and its HTML. */
export function _rteToggleCode(editorId: string, textareaId: string): void {
  const [editor, source] = [byId(editorId), byId<HTMLTextAreaElement>(textareaId)];
  const frame = editor?.closest('.rte-wrap');
  if (!editor || !source || !frame) return;
  const toSource = source.hidden === true;
  if (toSource) _rteSyncToTextarea(editorId, textareaId);
  else editor.innerHTML = fromSource(source);
  editor.hidden = toSource;
  source.hidden = !toSource;
  frame.classList.toggle('in-source', toSource);
  (toSource ? source : editor).focus();
}

/** Inserts a merge token where the user is typing. */
export function _rteInsertVar(editorId: string, textareaId: string, token: string): void {
  const [editor, source] = [byId(editorId), byId<HTMLTextAreaElement>(textareaId)];
  if (!token) return;
  if (editor?.isContentEditable && editor.checkVisibility()) {
    focusAt(editor, currentRange());
    run('insertText', token);
    return _rteEdited(editorId);
  }
  if (!source) return;
  const [from, to] = source.checkVisibility() ? [source.selectionStart, source.selectionEnd] : [source.value.length, source.value.length];
  source.setRangeText(token, from, to, 'end');
  source.focus();
  _rteSourceEdited(editorId);
}

export function editableAround(node: EventTarget | null | undefined): HTMLElement | null {
  const element = node instanceof Text ? node.parentElement : node;
  return element instanceof Element ? element.closest<HTMLElement>('[contenteditable=true]') : null;
}

/** Whatever is pasted into an editable element passes the cleaner. */
export function cleanPaste(paste: ClipboardEvent): void {
  const { clipboardData, defaultPrevented, target } = paste;
  if (defaultPrevented || !clipboardData || !editableAround(target)) return;
  paste.preventDefault();
  const rich = clipboardData.getData('text/html');
  if (/<img[^>]+src=["']?file:/i.test(rich))
    showToast({ kind: 'warning', title: 'The pictures did not come along', msg: 'Copy each one by itself, or attach it as a file.' });
  run('insertHTML', rich ? _rteSanitizeHtml(pastedHtml(rich)) : _inboxTextToHtml(clipboardData.getData('text/plain')));
}

let isMoved = false;

/** What is dragged into an editor from a page or a document comes in as if it were pasted. Words that only move stay as they are. */
export function cleanDrop(typed: InputEvent): void {
  const { inputType, dataTransfer, target } = typed;
  const wasMoved = isMoved;
  isMoved = inputType === 'deleteByDrag';
  const rich = inputType === 'insertFromDrop' && !wasMoved && dataTransfer?.getData('text/html');
  const [place] = typed.getTargetRanges();
  if (!rich || !place || !editableAround(target)) return;
  typed.preventDefault();
  getSelection()?.setBaseAndExtent(place.startContainer, place.startOffset, place.endContainer, place.endOffset);
  run('insertHTML', _rteSanitizeHtml(pastedHtml(rich)));
}
