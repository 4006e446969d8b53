import { place } from '#core/page/frame.ts';
import { call, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { frameLabels } from '../frame/options.ts';
import { labelOfTheme, otherThemes, themeInForce } from './known.ts';

/** Opens the theme editor in place of choosing. */
export const editValue = 'edit:';

function option(value: string, label: string): Html {
  return html`<option${attributes({ value })}>${label}</option>`;
}

function themes(): Html {
  const { presets, saved } = otherThemes();
  return html`${option('_light', 'Light')}${option('_dark', 'Dark')}
    ${presets.map((name) => option(name, name))}${saved.map((name) => option(name, `🎨 ${labelOfTheme(name)}`))}${option(editValue, 'Make your own…')}`;
}

/** Writes the names of the themes anew. */
export function fillThemeList(): void {
  for (const place of document.querySelectorAll('#themeSelectBtn > optgroup:first-child, #cfgTheme')) rewrite(place, themes());
  _themeSelSync();
}

export function drawThemeList(): void {
  const backdrops = Object.entries(frameLabels).map(([kind, label]) => option(`frame:${kind}`, label));
  place('footerNav').insertAdjacentHTML(
    'beforeend',
    html`<label class="theme-list"><span class="in-light">${icon('sun', 's')}</span><span class="in-dark">${icon('moon', 's')}</span>
      <select id="themeSelectBtn" aria-label="Theme and backdrop" onchange="${call('switchThemePreset', value)}">
        <optgroup label="Theme"></optgroup><optgroup label="Backdrop">${backdrops}</optgroup>
      </select>${icon('down', 's')}</label>`.text,
  );
  fillThemeList();
}

/** Makes the lists show the theme in force. */
export function _themeSelSync(): void {
  for (const list of document.querySelectorAll<HTMLSelectElement>('#themeSelectBtn, #cfgTheme')) {
    list.value = themeInForce();
    if (list.selectedIndex < 0) list.value = document.documentElement.dataset['theme'] === 'light' ? '_light' : '_dark';
  }
}
