import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { _entityIconHtml } from '#core/page/icons/stored.ts';
import { button, empty, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import type { TypeDefinition } from '../../shared/type-definition.ts';
import { typeList, type Types } from '../../shared/type-routes.ts';
import { _etPresetsHtml } from './presets.ts';

const none =
  'No custom entity types yet — install an industry pack, enable a preset below, click "+ New Entity Type", or ask the AI chat to create one.';

function typeRow([type, { label = type, icon, fields = [] }]: [string, TypeDefinition]): Html {
  return row({
    mark: _entityIconHtml(icon, 18),
    title: html`${label}<span class="muted">(${type})</span>`,
    detail: html`<span class="cut">${fields.join(', ')}</span>`,
    actions: html`${button({ label: 'Open →', small: true, press: call('goCustomEntity', type) })}
      ${button({ label: 'Edit', small: true, press: call('_etEditType', type) })}
      ${button({ label: 'Delete', small: true, kind: 'danger', press: call('_etDelete', type) })}`,
  });
}

function write(types: Types): Html {
  const all = Object.entries(types);
  return html`<div id="etTypes">${all.length ? all.map(typeRow) : html`<p class="first-type">${none}</p>`}</div>
    <div id="verticalPacks"></div>
    <div id="etPresets">${_etPresetsHtml(new Set(Object.keys(types)))}</div>`;
}

/** Draws the record types that this install has beside the built-in ones, and those that it could have. */
export async function _etRenderList(): Promise<void> {
  const place = document.getElementById('etList');
  if (!place) return;
  if (!place.childElementCount) place.innerHTML = waitingRows({ rows: 4 }).text;
  const answer = await ask(typeList, {});
  if (!answer.ok) {
    const again = tryAgain(call('_etRenderList'));
    place.innerHTML = empty({ text: html`<span class="failed">Error: ${answer.error}</span>`, action: again, alert: true }).text;
    return;
  }
  rewrite(place, write(answer.types));
  await on._vpRender?.();
}
