import { call } from '../handlers.ts';
import { html } from '../html.ts';
import { icon, isIcon, type IconKey } from './icon.ts';
import { _navIconKeys } from './stored.ts';

function input(): HTMLInputElement | null {
  return document.querySelector('#etIcon');
}

/** Draws the icons to choose from in a record type's form, the present one chosen. */
export function _etRenderIconPicker(): void {
  const grid = document.getElementById('etIconGrid');
  if (!grid) return;
  const swatch = (key: IconKey): unknown =>
    html`<button type="button" class="swatch-icon" title="${key}" aria-label="${key}" data-key="${key}" onclick="${call('_etPickIcon', key)}">${icon(key)}</button>`;
  grid.innerHTML = html`${_navIconKeys()
    .filter((key) => key !== 'logo')
    .map(swatch)}`.text;
  const stored = input()?.value;
  _etPickIcon(isIcon(stored) && stored !== 'logo' ? stored : 'grid');
}

export function _etPickIcon(key: IconKey): void {
  const stored = input();
  if (stored) stored.value = key;
  const current = document.getElementById('etIconCurrent');
  if (current) current.innerHTML = icon(key, 20).text;
  for (const swatch of document.querySelectorAll<HTMLElement>('#etIconGrid [data-key]')) {
    swatch.setAttribute('aria-pressed', String(swatch.dataset['key'] === key));
  }
}
