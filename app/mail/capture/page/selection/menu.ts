import { _zvCtxClose, type ContextItem, type Pressed } from '#core/page/context-menu.ts';
import { copyText } from '#core/page/copy-text.ts';
import { call, on } from '#core/page/handlers.ts';
import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import type { IconKey } from '#core/page/icons/icon.ts';
import { icon as draw } from '#core/page/icons/icon.ts';

const shortest = 8;
const mostKept = 6000;

/** What was selected when the menu of the right button last opened: its beginning, and all of it. */
export let _evtCtxSelText = '';
export let _evtCtxSelFull = '';

/** One row of the menu of the right button. */
export function _zvCtxItem(label: string, icon: IconKey, action: Call, colour?: string): Html {
  return html`<button${attributes({ type: 'button', role: 'menuitem', style: colour && `color:${colour}`, onclick: action })}>${draw(icon)}${label}</button>`;
}

/** The row that leads the menu of a selection, and the line under it. */
export function _zvCtxCopyItem(): Html {
  return html`${on._zvCtxItem('Copy', 'copy', call('_zvCtxCopy'))}<hr />`;
}

export async function _zvCtxCopy(): Promise<void> {
  const text = _evtCtxSelFull || _evtCtxSelText;
  _zvCtxClose();
  if (text) await copyText(text);
}

/** Opens the note window with the selection in it. */
export function _selCtxNote(): void {
  _zvCtxClose();
  on._zvNoteOpen();
  const box = document.querySelector<HTMLTextAreaElement>('#entityNoteText');
  if (!box) return;
  box.value = _evtCtxSelText;
  box.dispatchEvent(new Event('input', { bubbles: true }));
}

/** Offers what can be done with a selected text where it is pressed with the right button. */
export function offerSelection({ selection }: Pressed): ContextItem[] {
  if (selection.trim().length < shortest) return [];
  _evtCtxSelFull = selection;
  _evtCtxSelText = selection.trim().slice(0, mostKept);
  return [
    { group: 0, label: 'Copy', icon: 'copy', run: _zvCtxCopy },
    { group: 1, label: 'Add selection as note', icon: 'pencil', run: _selCtxNote },
  ];
}
