import { html } from '../html.ts';
import { icon, type IconKey } from './icon.ts';

/** The marks that captions begin with, and the icons that take their place. */
export const _GRID_GLYPH_ICON: Record<string, IconKey> = {
  '+': 'plus',
  '＋': 'plus',
  '✓': 'check',
  '✔': 'check',
  '✕': 'close',
  '✖': 'close',
  '×': 'close',
  '✎': 'pencil',
  '✏': 'pencil',
  '✉': 'mail',
  '☎': 'phone',
  '★': 'star',
  '☆': 'star',
  '⚙': 'settings',
  '⚡': 'zap',
  '✨': 'sparkle',
  '↻': 'refresh',
  '⟳': 'refresh',
  '↓': 'download',
  '↑': 'upload',
  '←': 'back',
  '→': 'next',
  '☰': 'menu',
  '⌕': 'search',
  '⚑': 'flag',
  '⏱': 'clock',
};

/** Turns the mark that begins a plain button's caption into an icon of the set. */
export function _iconizeGridButtons(root: ParentNode = document): void {
  for (const button of root.querySelectorAll<HTMLButtonElement>('button:not([data-iconized])')) {
    const caption = button.textContent.trim();
    const drawn = _GRID_GLYPH_ICON[caption.charAt(0)];
    const words = caption.slice(1).trim();
    if (!drawn || !words || button.childElementCount) continue;
    button.dataset['iconized'] = '1';
    button.innerHTML = html`<span class="before-words">${icon(drawn, 12)}</span>${words}`.text;
  }
}
