// The page's own dialogs: a frame that shows it may block the browser's.
import { html, type Html } from '#core/page/html.ts';
import { act, element } from './act.ts';
import { previewRefusal } from './controls.ts';
import { button, input, submit, type Content } from './markup.ts';
import { zone } from './state.ts';

export function closeDialog(inside: Element): void {
  inside.closest('dialog')?.close();
}

export const cancelButton = (label: string = 'Cancel'): Html => button(label, act('closeDialog', element));

/** A dialog that is part of the page, so that what was typed into it is still there when it opens again. */
export function standingDialog(id: string, title: string, body: Content): Html {
  return html`<dialog class="zp-dialog" id="${id}" aria-label="${title}"><h2>${title}</h2>${body}</dialog>`;
}

/** Opens a dialog that leaves the page when it closes. */
export function openDialog(className: string, label: string, content: Html): HTMLDialogElement {
  const dialog = Object.assign(document.createElement('dialog'), { className, ariaLabel: label, innerHTML: content.text });
  dialog.addEventListener('close', () => dialog.remove());
  document.body.append(dialog);
  dialog.showModal();
  return dialog;
}

/** What was typed, once the reader has agreed; nothing when they haven't. */
function put(words: string, box: Content, cancel: Content): Promise<string | undefined> {
  const content = html`<form class="zp-form"><p class="zp-lines">${words}</p>${box}<div class="zp-row zp-end">${cancel}${submit('OK', { autofocus: !box })}</div></form>`;
  const dialog = openDialog('zp-dialog', words, content);
  return new Promise((answer) => {
    dialog.addEventListener('submit', () => {
      answer(dialog.querySelector('input')?.value.trim() ?? '');
      dialog.close();
    });
    dialog.addEventListener('close', () => answer(undefined));
  });
}

export function tell(sentence: string): void {
  void put(sentence, '', '');
}

export async function agrees(question: string): Promise<boolean> {
  return (await put(question, '', cancelButton())) !== undefined;
}

export async function askFor(question: string): Promise<string> {
  return (await put(question, input('answer', question, { placeholder: undefined, maxlength: 200 }), cancelButton())) ?? '';
}

/** In a preview the reader is told so, and the caller stops. */
export function tellsPreview(): boolean {
  if (zone.PREVIEW) tell(previewRefusal);
  return zone.PREVIEW;
}
