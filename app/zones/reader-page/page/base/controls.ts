// What a handler does to the control that was used, while an act is under way.
import '#core/page/second-click.ts';
import '#core/page/typed-days.ts';
import { zone } from './state.ts';

export const previewRefusal = 'This is a preview — nothing here posts.';
export const notSent = 'Could not send — try again.';

export function byId<Kind extends HTMLElement = HTMLInputElement>(id: string): Kind {
  return document.getElementById(id) as Kind;
}

export const formOf = (control: Element): HTMLFormElement => control.closest('form')!;
export const boxOf = (control: Element, name: string): HTMLInputElement => formOf(control).querySelector(`[name="${name}"]`)!;
export const submitOf = (control: Element): HTMLButtonElement => formOf(control).querySelector('button:not([type])')!;

/** What stands in a form's boxes, trimmed; empty for a box that it hasn't. */
export function typedIn<Name extends string>(control: Element, ...names: Name[]): Record<Name, string> {
  const typed = new FormData(formOf(control));
  return Object.fromEntries(names.map((name) => [name, String(typed.get(name) ?? '').trim()])) as Record<Name, string>;
}

/** Empties the boxes whose text was sent; what was typed meanwhile stays. */
export function clear(control: Element, sent: Record<string, string>): void {
  for (const [name, text] of Object.entries(sent)) if (boxOf(control, name).value.trim() === text) boxOf(control, name).value = '';
}

/** Puts a form back as it was once all of it was sent; gives false, and leaves it, where somebody has typed on meanwhile. */
export function resetSent(form: HTMLFormElement, sent: FormData): boolean {
  const isAsSent = String([...new FormData(form)]) === String([...sent]);
  if (isAsSent) form.reset();
  return isAsSent;
}

/** Writes to the error line of the control's form; `focus` names the box that needs the reader. */
export function say(control: Element, sentence: string, focus?: string): void {
  const said = formOf(control).querySelector<HTMLElement>('.zp-said')!;
  said.textContent = sentence;
  delete said.dataset['tone'];
  if (focus) boxOf(control, focus)?.focus();
}

/** Good news in the error line; with `ms` it goes by itself, unless something else was said meanwhile. */
export function sayDone(control: Element, sentence: string, ms?: number): void {
  const said = formOf(control).querySelector<HTMLElement>('.zp-said')!;
  said.textContent = sentence;
  said.dataset['tone'] = 'good';
  if (ms) setTimeout(() => said.textContent === sentence && said.replaceChildren(), ms);
}

/** Disables a control, under another label if one is given, until the work is done. */
export async function busy<Result>(control: HTMLButtonElement | HTMLInputElement, label: string, work: Promise<Result>): Promise<Result> {
  const before = control.textContent;
  const hadFocus = document.activeElement === control;
  control.toggleAttribute('data-held', true);
  control.disabled = true;
  if (label) control.textContent = label;
  try {
    return await work;
  } finally {
    if (label) control.textContent = before;
    control.disabled = false;
    control.removeAttribute('data-held');
    if (hadFocus && document.activeElement === document.body) control.focus({ preventScroll: true });
  }
}

/** Lets a button say something for a moment. */
export function flash(id: string, words: string, ms: number): void {
  const control = document.getElementById(id);
  if (!control || control.hasAttribute('data-held')) return;
  const before = control.textContent;
  control.toggleAttribute('data-held', true);
  control.textContent = words;
  setTimeout(() => {
    control.textContent = before;
    control.removeAttribute('data-held');
  }, ms);
}

/** In a preview the button says so, and the caller stops. */
export function flashesPreview(id: string, words: string = 'Preview — not sent'): boolean {
  if (zone.PREVIEW) flash(id, words, 2500);
  return zone.PREVIEW;
}
