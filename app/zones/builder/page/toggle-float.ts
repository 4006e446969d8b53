import type { Html } from '#core/page/html.ts';
import { openFloat } from '#core/page/kit.ts';
import { byId } from './state.ts';

/** Opens a card under a button, or closes it where it shows. */
export function toggleFloat(pressed: HTMLElement, id: string, label: string, content: Html): void {
  const shown = byId<HTMLElement>(id);
  if (shown) return shown.hidePopover();
  const menu = openFloat(pressed, { label, content });
  menu.id = id;
  // A press on the button would close the menu, and its click open it again.
  const keepClosed = (click: Event): void => click.stopImmediatePropagation();
  pressed.onpointerdown = () => menu.isConnected && pressed.addEventListener('click', keepClosed, { capture: true, once: true });
}
