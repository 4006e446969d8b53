// A text box for the zones' markdown, with buttons for those who don't know its marks.
import { call, element, event, value } from '#core/page/handlers.ts';
import { html, trusted, type Html } from '#core/page/html.ts';
import { button, iconButton, textArea, type IconKey } from '#core/page/kit.ts';
import { tabLabels } from '#zones/hub/shared/tabs.ts';
import { _mdHtmlApp } from '#zones/reader-page/shared/markdown.ts';
import { _rbFmtIndentText, jumpTo, marked, type Mark } from '../../shared/formatting.ts';
import { _roomBlocks, byId } from '../state.ts';
import { toggleFloat } from '../toggle-float.ts';

const tools: [label: string, icon: IconKey, mark: Mark][] = [
  ['Bold', 'bold', 'bold'],
  ['Italic', 'italic', 'italic'],
  ['Code', 'code', 'code'],
  ['Link', 'link', 'link'],
  ['Heading', 'heading', 'h'],
  ['Bulleted list', 'list', 'ul'],
  ['Numbered list', 'steps', 'ol'],
  ['Quote', 'quote', 'quote'],
  ['Rule', 'minus', 'hr'],
];
const preview = '.rbfmtprev';
const jumps = 'rbFmtJumpPop';

export interface FormatterOptions {
  /** The block and its field that hold the text. */
  id: string;
  field: string;
  label: string;
  text?: string;
  rows?: number;
  placeholder?: string;
  /** Takes what is typed, where more than the field is to be written. */
  input?: ReturnType<typeof call>;
  /** Stands at the end of the label's line. */
  end?: Html;
}

export function formatter({ id, field, label, text = '', rows = 7, placeholder, input, end }: FormatterOptions): Html {
  const small = (name: string, icon: IconKey, press: ReturnType<typeof call>): Html =>
    iconButton({ label: name, icon, small: true, press });
  return html`<div class="rbfmtwrap" oninput="${call('_rbFmtPrev', element)}" onkeydown="${call('_rbFmtKey', event)}">
    <div class="rb-tools" role="toolbar" aria-label="Format: ${label}">${tools.map(([name, icon, mark]) => small(name, icon, call('_rbFmtWrap', element, mark)))}
      ${small('Outdent', 'left', call('_rbFmtIndent', element, -1))}${small('Indent', 'right', call('_rbFmtIndent', element, 1))}
      ${button({ label: 'Jump', small: true, kind: 'quiet', press: call('_rbFmtJump', element), more: { title: 'Link to another tab of this zone' } })}
      ${button({ label: 'Preview', small: true, kind: 'quiet', on: false, press: call('_rbFmtPrevToggle', element) })}</div>
    ${textArea({ label, over: true, rows, value: text, end, input: input ?? call('_rbSet', id, field, value), more: { placeholder } })}
    <div class="rbfmtprev" hidden></div></div>`;
}

export function _rbFmtTa(inside: Element): HTMLTextAreaElement | null {
  return inside.closest('.rbfmtwrap')?.querySelector('textarea') ?? null;
}

/**
 * Writes as if it were typed, so that it can be undone and the block hears of it. Only what differs is written: an undo
 * selects that again, and the next key must not replace the whole text.
 */
export function _rbFmtApply(box: HTMLTextAreaElement, text: string, start: number, end: number): void {
  const { value: old, scrollTop } = box;
  box.focus();
  if (text !== old) {
    const most = Math.min(old.length, text.length);
    let [from, after] = [0, 0];
    while (from < most && old[from] === text[from]) from += 1;
    while (after < most - from && old.at(-after - 1) === text.at(-after - 1)) after += 1;
    box.setSelectionRange(from, old.length - after);
    const written = text.slice(from, text.length - after);
    document.execCommand(written ? 'insertText' : 'delete', false, written);
    if (box.value !== text) {
      box.value = text;
      box.dispatchEvent(new Event('input', { bubbles: true }));
    }
  }
  box.setSelectionRange(start, end);
  box.scrollTop = scrollTop;
}

export function _rbFmtWrap(pressed: Element, mark: Mark): void {
  const box = _rbFmtTa(pressed);
  if (!box) return;
  const typed = marked({ value: box.value, start: box.selectionStart, end: box.selectionEnd }, mark);
  _rbFmtApply(box, typed.value, typed.start, typed.end);
}

export function _rbFmtIndent(inside: Element, direction: number): void {
  const box = _rbFmtTa(inside);
  if (!box) return;
  const typed = _rbFmtIndentText(box.value, box.selectionStart, box.selectionEnd, direction);
  _rbFmtApply(box, typed.value, typed.start, typed.end);
}

/** Tab moves the lines; after Escape it moves on to the next control, as everywhere else. */
export function _rbFmtKey(press: KeyboardEvent): void {
  const box = press.target;
  if (!(box instanceof HTMLTextAreaElement)) return;
  const isTab = press.key === 'Tab' && !press.altKey && !press.ctrlKey && !press.metaKey;
  if (isTab && !box.dataset['leaving']) {
    press.preventDefault();
    _rbFmtIndent(box, press.shiftKey ? -1 : 1);
  }
  if (press.key === 'Escape') box.dataset['leaving'] = '1';
  else if (press.key !== 'Shift') delete box.dataset['leaving'];
}

export function _rbFmtTabLabels(): string[] {
  return tabLabels(_roomBlocks);
}

let jumpsFrom: HTMLTextAreaElement | null = null;

export function _rbFmtJump(pressed: HTMLElement): void {
  jumpsFrom = _rbFmtTa(pressed);
  const row = (label: string): Html =>
    html`<button type="button" class="rb-entry" data-lbl="${label}" onclick="${call('_rbFmtJumpPick', element)}">${label}</button>`;
  const rows = html`<div class="rb-menu"><p class="hint">Jump the reader to…</p>${_rbFmtTabLabels().map(row)}</div>`;
  if (jumpsFrom) toggleFloat(pressed, jumps, 'Jump the reader to', rows);
}

export function _rbFmtJumpPick(row: HTMLElement): void {
  const [box, label] = [jumpsFrom, row.dataset['lbl']];
  byId<HTMLElement>(jumps)?.hidePopover();
  jumpsFrom = null;
  if (!box?.isConnected || !label) return;
  const link = jumpTo(label);
  const caret = box.selectionStart + link.length;
  _rbFmtApply(box, box.value.slice(0, box.selectionStart) + link + box.value.slice(box.selectionEnd), caret, caret);
}

export function _rbFmtPrev(wrap: Element): void {
  const shown = wrap.querySelector<HTMLElement>(preview);
  if (shown && !shown.hidden) shown.innerHTML = trusted(_mdHtmlApp(_rbFmtTa(shown)?.value ?? '')).text;
}

export function _rbFmtPrevToggle(pressed: HTMLElement): void {
  const wrap = pressed.closest('.rbfmtwrap');
  const shown = wrap?.querySelector<HTMLElement>(preview);
  if (!wrap || !shown) return;
  shown.hidden = !shown.hidden;
  pressed.classList.toggle('on', !shown.hidden);
  pressed.ariaPressed = String(!shown.hidden);
  _rbFmtPrev(wrap);
}

/** In the preview of a text there is no tab to jump to. */
export function zGo(): false {
  return false;
}

export { _mdHtmlApp, _mdInlineApp } from '#zones/reader-page/shared/markdown.ts';
