import { on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { empty, tryAgain } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { call } from '#core/page/handlers.ts';
import { _mkMapperMount } from '../apple/mapper-view.ts';
import { drawHead, drawLayers, drawMap, drawTools } from './draw.ts';
import { _geoGridHtml } from './grid.ts';
import { mapper, load } from './state.ts';
import { _geoSuggestHtml } from './suggest.ts';

let runs = 0;

export const mapperPlace = (): HTMLElement | null => document.querySelector('#panel-geomap');

/** Draws the whole page, from what is known or from a fresh read; of two at once the later one counts. */
export async function _geoMapRender(): Promise<void> {
  const place = mapperPlace();
  if (!place) return;
  const run = ++runs;
  place.toggleAttribute('aria-busy', !mapper._geoData);
  const trouble = mapper._geoData ? undefined : await load();
  if (run !== runs) return;
  place.removeAttribute('aria-busy');
  if (trouble) {
    place.innerHTML = html`${drawHead()}${empty({ text: trouble, action: tryAgain(call('_geoMapRender')), alert: true })}`.text;
    return;
  }
  const isApple = on._mkOn();
  const content = html`${drawHead()}${drawTools(isApple)}${drawLayers()}
    <div class="geo-split">
      <div class="geo-map">${isApple ? html`<div id="geoApple"></div><p id="geoAppleStatus" class="hint"></p>` : drawMap()}</div>
      <aside id="geoSuggest">${_geoSuggestHtml()}</aside>
    </div>
    ${_geoGridHtml()}`;
  if (rewrite(place, content) && isApple) void _mkMapperMount();
}
