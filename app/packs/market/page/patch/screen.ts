import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { pageHead, tabs } from '#core/page/kit.ts';
import { marketTabs } from '../tabs.ts';
import { _mktLoad } from './patch.ts';
import './patch.css';

const patch = 'patch';
let shown = patch;

/** Draws the page at the tab that was open last; without others there is no row of tabs. */
export async function openMarket(place: HTMLElement): Promise<void> {
  const other = marketTabs.get(shown);
  const all = [{ key: patch, label: 'Your patch' }, ...marketTabs.values()];
  const row = marketTabs.size > 0 && tabs({ label: 'Market', tabs: all, on: other ? shown : patch, press: (key) => call('_mktShow', key) });
  const body = other ? html`<div id="mktOther"></div>` : html`<div id="mktMount"></div>`;
  place.innerHTML = html`${pageHead({ title: 'Market', actions: html`<span id="mktActions"></span>` })}${row}${body}`.text;
  const into = place.querySelector<HTMLElement>('#mktOther');
  await (into && other ? other.open(into) : _mktLoad());
}

export async function _mktShow(key: string): Promise<void> {
  shown = key;
  const place = document.getElementById('panel-market');
  if (place) await openMarket(place);
}
export const refreshMarketPage = (): Promise<void> => _mktLoad();
