import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { _entityIconHtml } from '#core/page/icons/stored.ts';
import { button, row, partHead } from '#core/page/kit.ts';
import { _ET_PRESETS, type Preset } from '../../shared/type-presets.ts';

function presetRow({ type, label, icon, description }: Preset): Html {
  const enable = button({
    label: '+ Enable',
    small: true,
    press: call('_etEnablePreset', type, element),
    more: { 'data-preset': type, 'aria-label': `+ Enable ${label}` },
  });
  return row({ mark: _entityIconHtml(icon, 18), title: label, detail: html`<span class="cut">${description}</span>`, actions: enable });
}

/** The presets that are not switched on yet; nothing once all are. */
export function _etPresetsHtml(registered: ReadonlySet<string>): Html {
  const left = _ET_PRESETS.filter(({ type }) => !registered.has(type));
  return left.length ? html`${partHead({ title: 'Presets' })}${left.map(presetRow)}` : html``;
}
