import { html } from '#core/page/html.ts';
import { card } from '#core/page/kit.ts';
import { _rsPanelRender, addNewcomers } from './panel.ts';

export async function openSharedRecords(place: HTMLElement): Promise<void> {
  place.innerHTML = card({ title: 'Shared records', body: html`<div id="rsPanelMount"></div>` }).text;
  await _rsPanelRender();
  void addNewcomers();
}
