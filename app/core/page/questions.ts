import { writesUnderWay } from './ask.ts';
import { changedFields, isTypedIn } from './changed-fields.ts';
import { call, element } from './handlers.ts';
import { type Call, html, type Html } from './html.ts';
import { button } from './kit/button.ts';
import { openDialog } from './kit/dialog.ts';
import { field, textArea } from './kit/field.ts';
import { topmost } from './kit/float.ts';
import { asksBeforeLeaving } from './leaving.ts';

export interface Question {
  /** The name under which the typed text comes back. */
  key: string;
  label?: string;
  value?: string | null | undefined;
  placeholder?: string;
  hint?: string;
  textarea?: boolean;
  rows?: number;
  password?: boolean;
  inputType?: string;
  /** Offers values while one types: `search` fills the `datalist` of that id. */
  suggest?: { list: string; search: Call };
  /** OK waits until something stands here. */
  required?: boolean;
}
export interface AskOptions {
  /** The text of the OK button. */
  ok?: string;
  /** OK destroys something. */
  danger?: boolean;
}
export interface PromptOptions extends AskOptions, Omit<Question, 'key' | 'label' | 'value' | 'inputType'> {
  type?: string;
}

/** The two buttons at the foot of a question; Enter presses the filled one. */
function answers(ok: string, more: Record<string, unknown> = {}, danger = false, no = 'Cancel'): Html[] {
  return [
    button({ label: no, press: call('_dialogClose', element) }),
    button({ label: ok, kind: 'primary', more: { type: 'submit', value: 'ok', ...more, ...(danger && { class: 'btn primary danger' }) } }),
  ];
}

const destroys = /\b(?:clear|delete|discard|erase|remove|wipe)\b/i;

/**
 * Asks yes or no over everything else. A question that is asked while another shows takes its place, and answers that one with no.
 * `noLabel` is for a no after which something else goes on.
 */
export function showConfirm(
  title: string,
  lines: (string | null | undefined)[] = [],
  okLabel = 'Confirm',
  // Beside "Cancel it", a "Cancel" would seem to do the same.
  noLabel: string = okLabel.startsWith('Cancel') ? 'Keep' : 'Cancel',
): Promise<boolean> {
  const earlier = document.querySelector<HTMLDialogElement>('#confirmModal');
  earlier?.close();
  earlier?.remove();
  const body = ['confirmMsg1', 'confirmMsg2', 'confirmMsg3'].map(
    (id, at) => html`<p id="${id}" style="white-space:pre-line" ${!lines[at] && 'hidden'}>${lines[at]}</p>`,
  );
  return new Promise((answer) => {
    const dialog = openDialog({
      id: 'confirmModal',
      titleId: 'confirmTitle',
      title,
      body,
      actions: answers(okLabel, { id: 'confirmOkBtn', autofocus: true }, destroys.test(okLabel), noLabel),
      closed: (how) => answer(how === 'ok'),
    });
    dialog.setAttribute('aria-describedby', 'confirmMsg1 confirmMsg2 confirmMsg3');
  });
}

/** Closes a dialog; where something is typed in it, only once the user has said that it may go. */
export async function closeOrAsk(dialog: HTMLDialogElement, isTyped: boolean): Promise<void> {
  if (!isTyped || (await showConfirm('Discard what you typed?', ['It is not saved yet.'], 'Discard'))) dialog.close();
}

/**
 * Whoever leaves a dialog right after its filled button was pressed means to have saved it. Gives what to wait for then, once:
 * an answer may never come.
 */
function followSaving(dialog: HTMLDialogElement): () => Promise<void> | undefined {
  let pressed: Promise<unknown>[] | undefined;
  const press = ({ target }: Event): void => void ((target as Element).closest('.btn.primary') && (pressed = writesUnderWay()));
  dialog.addEventListener('click', press, { capture: true });
  dialog.addEventListener('input', () => (pressed = undefined));
  async function over(before: readonly unknown[]): Promise<void> {
    for (let write; (write = writesUnderWay().find((one) => !before.includes(one)));) {
      await write;
      // What is saved next, or the dialog's own close, follows the answer.
      await new Promise((soon) => setTimeout(soon));
    }
  }
  return () => {
    const before = pressed;
    pressed = undefined;
    return before && writesUnderWay().some((one) => !before.includes(one)) ? over(before) : undefined;
  };
}

/** Lets Escape, the cross at the top and the window's own close ask before they throw away what is typed in a dialog. */
export function keepsTyped(dialog: HTMLDialogElement, isTyped: () => boolean = () => isTypedIn(dialog)): void {
  const cross = dialog.querySelector(':scope > form > header > button');
  const saving = followSaving(dialog);
  const leave = (): void => {
    // What was refused stays, and says why.
    const saved = saving()?.then(() => void (dialog.open && !isTyped() && dialog.close()));
    void (saved ?? closeOrAsk(dialog, true));
  };
  const askFirst = (press: Event): void => {
    if (!cross?.contains(press.target as Element) || !isTyped()) return;
    press.stopPropagation();
    leave();
  };
  // Before the button's own handler, which closes at once.
  dialog.addEventListener('click', askFirst, { capture: true });
  // The key, for a browser lets a page refuse the `cancel` event only once. It is heard beside the dialog too: once the
  // control that had the focus is drawn anew, nothing in there has it.
  const askOnEscape = (press: KeyboardEvent): void => {
    if (press.key !== 'Escape' || press.defaultPrevented || topmost() !== dialog || !isTyped()) return;
    if (dialog.querySelector('select:open, :popover-open')) return;
    press.preventDefault();
    leave();
  };
  document.addEventListener('keydown', askOnEscape);
  const leaveUnasked = asksBeforeLeaving(() => dialog.open && dialog.isConnected && isTyped());
  dialog.addEventListener('close', () => {
    document.removeEventListener('keydown', askOnEscape);
    leaveUnasked();
  });
}

function fieldOf(question: Question, title: string): Html {
  const { key, label, value, placeholder, hint, textarea, rows, password, inputType, required, suggest } = question;
  const shared = {
    label: label ?? title,
    bare: label === undefined,
    name: key,
    value: value ?? '',
    hint,
    more: { placeholder, required, list: suggest?.list },
    ...(suggest && { input: suggest.search }),
  };
  if (textarea) return textArea({ ...shared, rows: rows ?? 4 });
  return html`${field({ ...shared, type: password ? 'password' : inputType || 'text' })}${suggest && html`<datalist id="${suggest.list}"></datalist>`}`;
}

/** One line is soon typed again: only several, or a longer text, are asked about before they are thrown away. */
function isMuchTyped(dialog: HTMLDialogElement): boolean {
  const changed = changedFields(dialog);
  return changed.size > 1 || [...dialog.querySelectorAll('textarea')].some(({ name }) => changed.has(name));
}

/** Asks for one or more texts; null when the user cancels. */
export function _zvAskModal(
  title: string,
  fields: Question[],
  { ok = 'OK', danger = false }: AskOptions = {},
): Promise<Record<string, string> | null> {
  return new Promise((answer) => {
    const dialog = openDialog({
      title,
      body: fields.map((question) => fieldOf(question, title)),
      actions: answers(ok, {}, danger),
      closed(how) {
        const typed = [...dialog.querySelectorAll<HTMLInputElement | HTMLTextAreaElement>('input, textarea')].map((control) => [
          control.name,
          control.value,
        ]);
        answer(how === 'ok' ? Object.fromEntries(typed) : null);
      },
    });
    keepsTyped(dialog, () => isMuchTyped(dialog));
    if (!isTypedIn(dialog)) dialog.querySelector<HTMLInputElement>('input, textarea')?.select();
  });
}

export { _zvAskModal as _zvAskFormP };

/** Asks for one text, which may be empty; null when the user cancels. */
export async function _zvAskP(title: string, start?: string | null, options: PromptOptions = {}): Promise<string | null> {
  const { ok, danger, type, ...question } = options;
  const asked = { ...question, key: 'v', value: start ?? '', inputType: type ?? '' };
  const typed = await _zvAskModal(title, [asked], { ...(ok && { ok }), ...(danger && { danger }) });
  return typed && (typed['v'] ?? '');
}
