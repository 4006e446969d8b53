import type { Html } from './html.ts';

/** The places of the frame that features fill; the markup stands in index.html, so that it shows before any script runs. */
export type Place = 'topNav' | 'topFind' | 'topTools' | 'topIcons' | 'leftNav' | 'rightNav' | 'footerNav' | 'footerMenu' | 'pages';

export function place(name: Place): HTMLElement {
  const found = document.getElementById(name);
  if (!found) throw new Error(`the page has no place named ${name}`);
  return found;
}

export function fill(name: Place, content: Html): void {
  place(name).innerHTML = content.text;
}
