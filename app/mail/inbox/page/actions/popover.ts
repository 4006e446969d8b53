import { call, element, event } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { type Anchor, button, field, openFloat } from '#core/page/kit.ts';
import { keepPlace } from '#core/page/stay-in-place.ts';

/** Gives the focus back to where it was opened. */
export function closePopover(id: string): void {
  const open = document.getElementById(id);
  if (open?.matches(':popover-open')) open.hidePopover();
  open?.remove();
}

/** Opens a popover in place of an open one of the same id. Escape or a press elsewhere closes it. */
export function openPopover(id: string, anchor: Anchor, label: string, content: Html): HTMLElement {
  closePopover(id);
  const made = openFloat(anchor, { label, content: html`<div class="inb-pop">${content}</div>` });
  made.id = id;
  made.querySelector<HTMLInputElement>('input[type=text]')?.select();
  return made;
}

/** Draws an open popover anew where it stands; the focus stays on the control of the same id. */
export function refillPopover(id: string, content: Html): void {
  const focused = document.activeElement?.id ?? '';
  const open = document.querySelector(`#${id} > .inb-pop`);
  if (open) open.innerHTML = content.text;
  document.getElementById(focused)?.focus();
}

/** Just below the pointer, or the button that a key pressed; without an event, a fixed point. The press goes no further. */
export function below(press: MouseEvent | null | undefined, x: number, y: number): { clientX: number; clientY: number } {
  if (!press) return { clientX: x, clientY: y };
  press.stopPropagation();
  const box = press.clientX || press.clientY ? undefined : (press.target as Element | null)?.getBoundingClientRect();
  return box ? { clientX: box.left, clientY: box.bottom } : { clientX: press.clientX, clientY: press.clientY + 4 };
}

export function _inboxPopEnter(press: KeyboardEvent, input: HTMLElement): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  input.closest('.inb-pop')?.querySelector<HTMLElement>('.btn.primary')?.click();
  keepPlace();
}

export function _inboxPopClose(inside: HTMLElement): void {
  inside.closest<HTMLElement>('[popover]')?.hidePopover();
}

interface NameForm {
  id: string;
  label: string;
  value?: string;
  longest: number;
  ok: string;
  save: Call;
  more?: Html;
}

/** One line to type a name on; Enter does what the button does. */
export function nameForm({ id, label, value = '', longest, ok, save, more }: NameForm): Html {
  const own = { id, placeholder: label, maxlength: longest, onkeydown: call('_inboxPopEnter', event, element) };
  return html`${field({ label, bare: true, value, more: own })}${more}
    <div class="row end">${button({ label: 'Cancel', small: true, press: call('_inboxPopClose', element) })}${button({ label: ok, kind: 'primary', small: true, press: save })}</div>`;
}

export const typedIn = (id: string): string => document.querySelector<HTMLInputElement>(`#${id}`)?.value.trim() ?? '';
export const isTicked = (id: string): boolean => document.querySelector<HTMLInputElement>(`#${id}`)?.checked ?? false;
