import { writesUnderWay } from '../ask.ts';
import { attributes, html, type Html } from '../html.ts';
import { rememberFocus } from '../focus-again.ts';
import { iconButton } from './button.ts';
import { topmost } from './float.ts';
import { call, element, expose } from '../handlers.ts';
import { goOnInPage } from '../panels.ts';
import { keepPlace } from '../stay-in-place.ts';
import { withoutNumbers } from '../rewrite.ts';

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

/** What was on top when a notice that stays was shown. */
const shownOver = new WeakMap<Element, Element>();

/**
 * Takes the toasts along to what is on top now, where they can be seen and pressed. Notices that stay until somebody
 * closes them would lie on the buttons of a dialog that opens later, and wait until it is closed.
 */
function carry(toasts: Element | null): void {
  if (!toasts) return;
  const top = topmost();
  if (toasts.parentElement !== top) top.append(toasts);
  for (const notice of toasts.querySelectorAll<HTMLElement>('[data-stays]:not(.loading)')) {
    if (!shownOver.get(notice)?.isConnected) shownOver.set(notice, top);
    notice.hidden = shownOver.get(notice) !== top;
  }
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
    const own = ownButton(line);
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

/** The button at the end of a line, or of the lines that belong together: the filled one, where there is one. */
function ownButton(line: Element): HTMLElement | null | undefined {
  const part = line.closest('div[data-enter]') ?? line.closest('.field');
  return part?.querySelector<HTMLElement>('.btn.primary') ?? part?.querySelector<HTMLElement>('.btn:not(.icon)');
}

/** The buttons that would add what is typed, and was not added yet. */
function toAdd(form: HTMLFormElement): Set<HTMLElement> {
  const lines = [...form.querySelectorAll('input')].filter(
    (line) => !/^(?:search|checkbox|radio|hidden)$/.test(line.type) && line.value.trim() && line.value !== line.defaultValue,
  );
  return new Set(lines.map(ownButton).filter((own) => own?.textContent.trim() === 'Add') as HTMLElement[]);
}

const addsWithinMs = 2000;

/** Whoever typed a name beside "Add" and presses the filled button at the foot means that name too. Where it can't be added, the dialog stays. */
function followAdding(form: HTMLFormElement): void {
  const add = async (filled: HTMLElement): Promise<void> => {
    for (const own of toAdd(form)) own.click();
    const until = performance.now() + addsWithinMs;
    do await new Promise((soon) => setTimeout(soon, 20));
    while (toAdd(form).size && (performance.now() < until || writesUnderWay().length));
    if (!toAdd(form).size && filled.isConnected) filled.click();
  };
  form.addEventListener(
    'click',
    (press) => {
      const filled = (press.target as Element).closest<HTMLElement>('footer .btn.primary');
      if (!filled || !toAdd(form).size) return;
      press.preventDefault();
      press.stopPropagation();
      void add(filled);
    },
    { capture: true },
  );
}

/** The dialog that was opened last, and what it held then. */
let latest = { text: '', at: -Infinity, dialog: undefined as HTMLDialogElement | undefined };
const twiceWithinMs = 1500;

const linesOf = (dialog: HTMLDialogElement): (HTMLInputElement | HTMLTextAreaElement)[] => [
  ...dialog.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>(
    'textarea, input:not([type=checkbox], [type=radio], [type=hidden], [type=file])',
  ),
];

/** Whoever types already goes on in the same line of the dialog that takes the place of theirs. */
function carryTyped(before: HTMLDialogElement, dialog: HTMLDialogElement): void {
  const lines = linesOf(dialog);
  for (const [at, { value, defaultValue }] of linesOf(before).entries()) if (lines[at] && value !== defaultValue) lines[at].value = value;
  const typedIn = lines[linesOf(before).findIndex((line) => line === document.activeElement)];
  if (!typedIn) return;
  dialog.querySelector('[autofocus]')?.removeAttribute('autofocus');
  typedIn.autofocus = true;
}

/** A double click on a button means one dialog, also where something is read before it opens: the second takes the first's place. */
function takePlace(dialog: HTMLDialogElement, content: string): void {
  const [text, at, before] = [withoutNumbers(content), performance.now(), latest.dialog];
  if (before?.open && text === latest.text && at - latest.at < twiceWithinMs) {
    carryTyped(before, dialog);
    before.close();
  }
  latest = { text, at, dialog };
}

/** Where a double click opens a dialog, its second half would press what came under the pointer, or take the focus from the first line. */
function ignoreSecondPress(dialog: HTMLDialogElement): void {
  let wasPressed = false;
  const check = (press: MouseEvent): void => {
    wasPressed ||= press.detail < 2;
    if (wasPressed) return;
    press.preventDefault();
    press.stopImmediatePropagation();
  };
  for (const kind of ['mousedown', 'click'] as const) dialog.addEventListener(kind, check, { capture: true });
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
  const { text } =
    html`<dialog${attributes({ class: look === 'drawer' ? 'dialog drawer' : 'dialog', id, style, 'aria-label': title })}>${contentOf(options)}</dialog>`;
  holder.innerHTML = text;
  const made = holder.content.firstElementChild as HTMLDialogElement;
  takePlace(made, text);
  // What is looked for by its id is found in the new one.
  topmost().insertBefore(made, topmost().querySelector(':scope > dialog:not([open])'));
  const focusAgain = rememberFocus();
  const form = made.querySelector('form')!;
  ignoreSecondPress(made);
  // A press beside the dialog leaves the focus where somebody types.
  made.addEventListener('mousedown', (press) => press.target === made && press.preventDefault());
  followEnter(form);
  followAdding(form);
  let isLeftByKey = false;
  made.addEventListener('cancel', () => (isLeftByKey = true));
  made.addEventListener('close', () => {
    const toasts = made.querySelector('#toasts');
    made.remove();
    // The browser can't give it back to what was drawn anew meanwhile.
    if (document.activeElement === document.body) focusAgain(document);
    goOnInPage();
    carry(document.getElementById('toasts') ?? toasts);
    // What was changed in it may have the page drawn anew.
    if (isLeftByKey) keepPlace();
    closed?.(made.returnValue);
  });
  made.firstElementChild?.addEventListener('submit', (sent) => {
    if (!(sent as SubmitEvent).submitter && !made.querySelector('[type=submit]')) sent.preventDefault();
  });
  // One over another stands in it, and its answer is no answer to that one's form.
  made.addEventListener('submit', (sent) => sent.stopPropagation());
  carry(document.getElementById('toasts'));
  made.showModal();
  carry(document.getElementById('toasts'));
  return made;
}

/** Runs `leave` when the user presses beside a dialog: not in its margin, and not where a selection ends that began in it. */
export function onPressBeside(dialog: HTMLDialogElement, leave: () => unknown): void {
  const isBeside = ({ target, clientX: x, clientY: y }: MouseEvent): boolean => {
    const { left, right, top, bottom } = dialog.getBoundingClientRect();
    return target === dialog && (x < left || x > right || y < top || y > bottom);
  };
  let beganInside = false;
  dialog.addEventListener('pointerdown', (press) => (beganInside = !isBeside(press)));
  dialog.addEventListener('click', (press) => !beganInside && isBeside(press) && leave());
}

/** Whether something lies over the app until the user has dealt with it, as the App Lock does. */
export function isCovered(): boolean {
  return document.querySelector('dialog:modal[closedby=none]') !== null;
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
