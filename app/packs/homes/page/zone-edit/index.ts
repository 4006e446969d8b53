/** The tabs of a Rudi Zadu's page, and what stands on those that its overview does not fill. */
import { attributes, html, type Html } from '#core/page/html.ts';
import { call, on } from '#core/page/handlers.ts';
import { steady } from '#core/page/kit.ts';
import type { ViewState } from '#day/start/shared/view.ts';
import type { StartZone } from '../../shared/start-routes.ts';
import { showEditor } from './editor.ts';
import { settingsLoad } from './settings.ts';
import './zone-edit.css';

export const zoneTabs = [
  ['', 'Overview'],
  ['email', 'Email'],
  ['text', 'Text'],
  ['edit', 'Edit'],
] as const;

export function _zeTabs(_zone: object, tab: string): Html {
  const one = ([key, label]: (typeof zoneTabs)[number]): Html => {
    const isOn = key === tab;
    const own = {
      type: 'button',
      role: 'tab',
      class: isOn ? 'view on' : 'view',
      'data-ze-tab': key || 'overview',
      'aria-selected': String(isOn),
      tabindex: isOn ? 0 : -1,
      onclick: call('_zvsZoneTab', key),
    };
    return html`<button${attributes(own)}>${steady(label)}</button>`;
  };
  return html`<div class="tabs views ze-tabs" role="tablist" aria-label="Rudi Zadu">${zoneTabs.map(one)}</div>`;
}

/** Runs after every drawing of the stage. */
export async function _zeAfter(view: ViewState & { Z?: StartZone; tab?: string }): Promise<void> {
  const { Z, tab } = view;
  if (view.view !== 'zone' || !Z) return;
  if (tab === 'email' || tab === 'text') return void on._ztAfter({ ...view, Z, tab });
  if (tab !== 'edit') return;
  await Promise.all([settingsLoad(Z.id), showEditor(Z.id)]);
}
