import { html, type Call, type Html } from '#core/page/html.ts';
import { byId } from '../base/controls.ts';
import { button } from '../base/markup.ts';

/** A button with its menu, which is closed until `toggleMenu` opens it. */
export function exportMenu(id: string, opener: Html, entries: readonly (readonly [label: string, press: Call])[]): Html {
  return html`<span class="zp-export">${opener}<span class="zp-menu" id="${id}" hidden data-held>${entries.map(([label, press]) => button(label, press, { class: 'zp-tab' }))}</span></span>`;
}

export function closeMenus(): void {
  for (const menu of document.querySelectorAll<HTMLElement>('.zp-menu')) menu.hidden = true;
  removeEventListener('click', closeFromOutside);
  removeEventListener('keydown', closeFromOutside);
}

function closeFromOutside(event: Event): void {
  if (event instanceof KeyboardEvent ? event.key !== 'Escape' : (event.target as Element).closest('.zp-export')) return;
  const opener = document.activeElement?.closest('.zp-menu')?.previousElementSibling;
  closeMenus();
  if (opener instanceof HTMLElement) opener.focus();
}

export function toggleMenu(id: string): void {
  const wasOpen = !byId(id).hidden;
  closeMenus();
  if (wasOpen) return;
  byId(id).hidden = false;
  byId(id).querySelector<HTMLElement>('button')?.focus();
  addEventListener('click', closeFromOutside);
  addEventListener('keydown', closeFromOutside);
}
