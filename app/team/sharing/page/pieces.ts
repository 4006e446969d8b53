// What the screens of sharing have in common.
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, openDialog, type ButtonOptions, type DialogOptions } from '#core/page/kit.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import type { Delivery, SharedRoom } from '../shared/share-routes.ts';

export function say(kind: 'success' | 'info' | 'warning' | 'error', title: string, msg?: string): void {
  on.showToast({ kind, title, msg });
}

export const box = (id: string): HTMLInputElement | null => document.getElementById(id) as HTMLInputElement | null;
export const typedIn = (id: string): string => box(id)?.value.trim() ?? '';

export function ticksIn(id: string, selector = ':checked'): HTMLInputElement[] {
  return [...document.querySelectorAll<HTMLInputElement>(`#${id} input${selector}`)];
}

/** A status line: muted while something is under way. */
export function tellIn(id: string, text: string, tone: 'muted' | 'share-done' | 'late' = 'muted'): void {
  const line = document.getElementById(id);
  if (line) Object.assign(line, { textContent: text, className: `share-status ${tone}` });
}

/** The dialog and its ids are gone at once; the toasts in it come back with its `close` event. */
export function closeDialog(id: string): void {
  const dialog = document.querySelector<HTMLDialogElement>(`dialog#${id}`);
  dialog?.close();
  for (const named of dialog ? [dialog, ...dialog.querySelectorAll('form [id]:not(#toasts)')] : []) named.removeAttribute('id');
}

/** Takes the place of the dialog of the same id. Enter in a field presses the main button, unless the field has a use for it. */
export function showDialog(options: DialogOptions & { id: string }, main?: ButtonOptions): HTMLDialogElement {
  closeDialog(options.id);
  const cancel = button({ label: 'Cancel', press: call('_dialogClose', element) });
  const dialog = openDialog({
    ...options,
    actions: html`${options.actions}<span class="grow"></span>${cancel}${main && button({ kind: 'primary', ...main })}`,
  });
  dialog.addEventListener('keydown', (press) => {
    if (press.key !== 'Enter' || !(press.target instanceof HTMLInputElement)) return;
    press.preventDefault();
    const pressed = press.target.dataset['enter'] ?? 'footer .btn:last-child';
    if (pressed) dialog.querySelector<HTMLElement>(pressed)?.click();
  });
  return dialog;
}

export const contactIdOf = (contact: Contact): string => firstText(contact, 'contactId', 'id');
export const contactName = (contact: Contact): string => personName(contact) || contact.email || contactIdOf(contact);
export const accountName = (room: SharedRoom): string => room.title || room.entityName || 'Account';

/** The people that an account is shared with. */
export function namesIn({ collaborators = [] }: SharedRoom): string {
  return collaborators.flatMap(({ name, email }) => name || email || []).join(', ');
}

/** `waiting` is that of a share's answer: true, or the addresses. The shares in `ids` can still be taken back. */
export function _zvE2eWaitingToast(waiting?: unknown, ids: string[] = []): void {
  const who = Array.isArray(waiting) ? waiting.join(', ') : waiting && 'The recipient';
  if (!who) return;
  const have = Array.isArray(waiting) && waiting.length > 1 ? 'have' : 'has';
  const msg = `${String(who)} ${have} not set up sharing yet. It goes out, sealed, as soon as they have.`;
  const back = ids.length > 0 && { actionLabel: 'Take it back', onclickJs: call('_shareTakeBack', ids) };
  on.showToast({ kind: 'info', title: 'Waiting for their key', msg, ...back });
}

/** Says what of a sending has not arrived yet. */
export function tellUndelivered({ waiting, failed = [], mailErrors = [] }: Partial<Delivery> & { mailErrors?: string[] }): void {
  _zvE2eWaitingToast(waiting);
  if (mailErrors.length) say('warning', 'An invitation did not go', mailErrors.join(' · '));
  if (!failed.length) return;
  const msg = `The sharing service did not take it for ${failed.join(', ')}. It is tried again.`;
  // Whoever writes on without a network is told once at a time.
  on.showToast({ id: 'notDelivered', kind: 'warning', title: 'Not delivered yet', msg });
}
