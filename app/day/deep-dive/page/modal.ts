import { on } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { onPressBeside, openDialog } from '#core/page/kit.ts';
import { closeOrAsk, keepsTyped } from '#core/page/questions.ts';

const id = 'ddModalOverlay';

const open = (): HTMLDialogElement | null => document.querySelector<HTMLDialogElement>(`dialog#${id}[open]`);

/** Whether a form says something other than when it was drawn. */
export function isTypedIn(form: ParentNode): boolean {
  const typed = [...form.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input:not([type=checkbox], [type=radio]), textarea')];
  return typed.some((control) => control.value !== control.defaultValue);
}

/** Opens a dialog of any content, which is in the page when the call returns; it takes the place of the one before. */
export function _ddModal(title: string, inner: Html): void {
  _ddCloseModal();
  const closed = (): void => {
    // The inbox may have lent its account to this form.
    if (!open()) on._inboxDdCtxPop();
  };
  const dialog = openDialog({ id, title, body: inner, width: 600, closed });
  keepsTyped(dialog, () => isTypedIn(dialog));
  onPressBeside(dialog, () => closeOrAsk(dialog, isTypedIn(dialog)));
  // Enter in the only field does what the form is for, and never closes it over what is typed.
  dialog.querySelector('form')?.addEventListener('submit', (sent) => {
    sent.preventDefault();
    if (!sent.submitter) dialog.querySelector<HTMLElement>('.btn.primary')?.click();
  });
}

/** Does nothing while none is open. */
export function _ddCloseModal(): void {
  open()?.close();
}
