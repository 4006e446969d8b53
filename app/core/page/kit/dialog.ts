import { attributes, html, type Html } from '../html.ts';
import { rememberFocus } from '../focus-again.ts';
import { iconButton } from './button.ts';
import { topmost } from './float.ts';
import { call, element, expose } from '../handlers.ts';

export interface DialogOptions {
  title: string;
  body: Html | Html[];
  /** The buttons at the foot, the filled one last. */
  actions?: Html | Html[];
  /** A drawer stands at the right edge, as high as the window. */
  look?: 'dialog' | 'drawer';
  width?: number;
  id?: string;
  titleId?: string;
  /** Called once, with the `value` of the button that closed it, or an empty text. */
  closed?(answer: string): void;
}

function contentOf({ title, titleId, body, actions, look }: DialogOptions): Html {
  // Not everybody knows Escape: a dialog without buttons of its own shows a way out too.
  const close =
    (look === 'drawer' || !actions) && iconButton({ label: 'Close', icon: 'close', small: true, press: call('_dialogClose', element) });
  return html`<form method="dialog">
    <header role="none"><h2${attributes({ id: titleId })}>${title}</h2>${close}</header>
    <div class="dialog-body">${body}</div>
    ${actions && html`<footer role="none">${actions}</footer>`}
  </form>`;
}

/** Takes the toasts along to what is on top now, where they can be seen and pressed. */
function carry(toasts: Element | null): void {
  if (toasts) topmost().append(toasts);
}

/**
 * Enter in a line presses the filled button at the foot. Left alone, the browser would press the first one there, be it
 * "Cancel" or "Delete", or, where none is the form's own, close the dialog and lose what is typed. A search is not yet the
 * answer, nor is a line beside a longer text where no button is the form's own: there nothing happens. Where a line has a
 * button at its end, or stands among others in a part marked `data-enter`, the button there is meant.
 */
function followEnter(form: HTMLFormElement): void {
  const ofForm = (): Element | null => form.querySelector('button:is([type=submit], :not([type]))');
  form.addEventListener('submit', (sent) => {
    if (!ofForm()) sent.preventDefault();
  });
  form.addEventListener('keydown', (press) => {
    const line = press.target;
    if (press.key !== 'Enter' || !(line instanceof HTMLInputElement)) return;
    const own = (line.closest('div[data-enter]') ?? line.closest('.field'))?.querySelector<HTMLElement>('.btn:not(.icon)');
    const [first, filled] = [ofForm(), own ?? form.querySelector<HTMLElement>('footer .btn.primary:not([hidden])')];
    if (first) {
      if (press.defaultPrevented || !filled || first === filled || !first.closest('footer')) return;
      press.preventDefault();
    } else if (!own && form.querySelector('textarea, iframe, [contenteditable]')) return;
    if (/^(?:search|checkbox|radio|range|color|file)$/.test(line.type)) return;
    // A line may have a use of its own for the key.
    setTimeout(() => (!first && press.defaultPrevented) || filled?.click());
  });
}

/**
 * Opens a dialog over everything else; the page behind it waits. Escape closes it, and the focus goes back.
 * Its content is a form: a submit button closes it too, and hands its `value` to `closed`. Where there is none, Enter in
 * the only line of a form would close it all the same, and what was typed would be gone.
 */
export function openDialog(options: DialogOptions): HTMLDialogElement {
  const { look = 'dialog', width, id, title, closed } = options;
  const style = width && `width:${width}px`;
  // One that was closed a moment ago stands in the page until its event has come.
  if (id) document.querySelector(`dialog#${CSS.escape(id)}:not([open])`)?.removeAttribute('id');
  const holder = document.createElement('template');
  holder.innerHTML =
    html`<dialog${attributes({ class: look === 'drawer' ? 'dialog drawer' : 'dialog', id, style, 'aria-label': title })}>${contentOf(options)}</dialog>`.text;
  const made = holder.content.firstElementChild as HTMLDialogElement;
  topmost().append(made);
  const focusAgain = rememberFocus();
  followEnter(made.querySelector('form')!);
  made.addEventListener('close', () => {
    const toasts = made.querySelector('#toasts');
    made.remove();
    // The browser can't give it back to what was drawn anew meanwhile.
    if (document.activeElement === document.body) focusAgain(document);
    carry(toasts);
    closed?.(made.returnValue);
  });
  made.firstElementChild?.addEventListener('submit', (sent) => {
    if (!(sent as SubmitEvent).submitter && !made.querySelector('[type=submit]')) sent.preventDefault();
  });
  // One over another stands in it, and its answer is no answer to that one's form.
  made.addEventListener('submit', (sent) => sent.stopPropagation());
  made.showModal();
  carry(document.getElementById('toasts'));
  return made;
}

/** Closes the dialog that an element stands in. */
export function _dialogClose(inside: Element): void {
  inside.closest('dialog')?.close();
}

declare module '../handlers.ts' {
  interface Handlers {
    _dialogClose: typeof _dialogClose;
  }
}
expose({ _dialogClose });
