import { call, checked, on, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, iconButton, select, toggle } from '#core/page/kit.ts';
import { _currentFontSize } from '../font-size.ts';
import { _frameCurrent } from '../frame/apply.ts';
import { frameLabels } from '../frame/options.ts';
import { fillThemeList } from './list.ts';

/** Theme, backdrop and size on the Settings page. */
export function openLook(place: HTMLElement): void {
  const backdrops = Object.entries(frameLabels).map(([kind, label]) => ({ value: `frame:${kind}`, label }));
  place.innerHTML = card({
    title: 'Appearance',
    body: html`${select({ label: 'Theme', choices: [], change: call('switchThemePreset', value), more: { id: 'cfgTheme' } })}
      ${select({ label: 'Backdrop', choices: backdrops, value: `frame:${_frameCurrent.kind}`, change: call('switchThemePreset', value), more: { id: 'cfgBackdrop' } })}
      <div class="field">
        <span class="grow muted">Size of everything</span>
        ${iconButton({ label: 'Smaller', icon: 'minus', small: true, press: call('_fontSizeStep', -1) })}
        <output id="fontSizeIndicator" class="num">${_currentFontSize}%</output>
        ${iconButton({ label: 'Larger', icon: 'plus', small: true, press: call('_fontSizeStep', 1) })}
      </div>
      ${toggle({ label: 'Explain what I see for the first time', checked: on._introsOn(), change: call('_introsSet', checked) })}
      <div class="acts">${button({ label: 'Make your own theme', icon: 'palette', kind: 'line', press: call('goPanel', 'look') })}</div>`,
  }).text;
  fillThemeList();
}
