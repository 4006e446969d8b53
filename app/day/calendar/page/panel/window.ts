import { call, element } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { button, type DialogOptions, openDialog } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';

const id = 'actWindow';

export function closeWindow(): void {
  const open = document.querySelector<HTMLDialogElement>(`#${id}`);
  open?.close();
  // The next one may have fields of the same names before this one has left the page.
  open?.querySelector('.dialog-body')?.remove();
}

/** The calendar has one window at a time. Enter presses its filled button, which may be refused: the window stays. */
export function openWindow(options: DialogOptions): void {
  closeWindow();
  const opened = openDialog({ id, width: 480, ...options });
  opened.addEventListener('submit', (sent) => sent.preventDefault());
  keepsTyped(opened);
}

export const closeButton = (label: string): Html => button({ label, press: call('_dialogClose', element) });
