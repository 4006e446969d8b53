/** Where the next insert lands: the editor that a menu or picker was opened for, at the caret it had then. */
import { on } from '#core/page/handlers.ts';
import { run } from '../editor/commands.ts';
import { announceInput, byId, caretAtEnd, closePopover, composerBody, currentRange, focusAt } from '../editor/dom.ts';

export const insertMenu = 'zvEvtInsPop';

export const targetEditor = (): HTMLElement | null => byId(on._evtTargetRte) ?? byId(composerBody);

export function _evtSaveCaret(): void {
  on._evtSavedRange = currentRange();
}

export function _evtRestoreCaret(): void {
  const editor = targetEditor();
  if (editor) focusAt(editor, on._evtSavedRange);
}

/** Makes an editor the target, at its caret, or at its end when the selection is elsewhere. */
export function aimAt(editor: HTMLElement, eventsOnly = false): void {
  on._evtTargetRte = editor.id;
  on._evtEventsOnly = eventsOnly;
  if (!editor.contains(currentRange()?.commonAncestorContainer ?? null)) caretAtEnd(editor);
  _evtSaveCaret();
}

/** Inserts at the saved caret, which moves on behind what was inserted. */
export function insertAtCaret(command: 'insertHTML' | 'insertText', content: string): void {
  closePopover(insertMenu);
  if (!targetEditor()) return;
  _evtRestoreCaret();
  run(command, content);
  _evtSaveCaret();
  announceInput(targetEditor());
}
