import { drawInto, setValue, typed } from '#core/page/form-lines.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, openDialog, row, select } from '#core/page/kit.ts';
import { wasTouched } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import type { MapLayer } from '../../shared/territory.ts';
import { _geoLayers, _geoRows, _geoScopeStates, _geoSelList, _geoTerrOn, mapper, saveLayersOff, viewBefore, type GeoRow } from './state.ts';
import { pickable } from './sequences.ts';

const mostRows = 800;

function drawRow({ type, id, name, co, city, st, color, layerLabel }: GeoRow): Html {
  const key = `${type}:${id}`;
  return html`<tr>
    <td><input type="checkbox" class="chk" aria-label="Tick ${name}" ${mapper._geoGridSel.has(key) && 'checked'} onchange="${call('_geoGridTick', key, checked)}" /></td>
    <td><button type="button" class="geo-name" onclick="${call('_geoOpen', type, id)}">${name}</button></td>
    <td class="cut">${isAccount(type) ? '' : co}</td>
    <td class="cut">${city}</td><td>${st}</td>
    <td><i class="geo-dot" style="background:${color}"></i>${layerLabel}</td>
  </tr>`;
}

function bulkBar(): Html {
  const { _lists = [], _sequences = [] } = mapper._geoData ?? {};
  const named = (list: readonly { id: string; name?: string }[]): { value: string; label: string }[] =>
    list.map(({ id, name = id }) => ({ value: id, label: name }));
  return html`<div class="geo-bulk">
    <b>${counted(mapper._geoGridSel.size, 'record')} ticked</b>
    ${select({ label: 'List', choices: [{ value: '', label: 'Add to list…' }, ...named(_lists)], more: { id: 'geoListPick' } })}
    ${button({ label: 'Add', small: true, press: call('_geoBulkList', element) })}
    ${select({ label: 'Sequence', choices: [{ value: '', label: 'Enroll in sequence…' }, ...named(pickable(_sequences))], more: { id: 'geoSeqPick' } })}
    ${button({ label: 'Enroll', small: true, press: call('_geoBulkEnroll', element) })}
    ${button({ label: 'Add a task…', small: true, press: call('_geoBulkTask') })}
    ${button({ label: 'Untick', small: true, press: call('_geoGridTickAll', false) })}
  </div>`;
}

function filter(key: 'name' | 'co' | 'city', label: string): Html {
  return html`<input type="search" class="geo-filter" value="${mapper._geoFilter[key]}" placeholder="${label}" aria-label="Filter ${label}" oninput="${call('_geoFilterSet', key, value)}" />`;
}

/** Records that no state is known of, or that stand abroad; told where nothing narrows the map. */
function offTheMap(): Html | '' {
  const { _geoData, _geoOnly } = mapper;
  const count = Object.values(_geoData?.unplaced ?? {}).reduce((sum, n) => sum + n, 0);
  if (!count || _geoOnly || _geoSelList().length || _geoTerrOn()) return '';
  const it = count === 1 ? 'it' : 'them';
  return html`${counted(count, 'more record names', 'more records name')} no state of the USA, so the map can’t show ${it}.
    ${button({ label: `List ${it}`, small: true, press: call('_geoOffMap') })}`;
}

/** Names the records that are not on the map: some only lack an address. */
export function _geoOffMap(): void {
  const ofLayer = ({ id: layer, label, entity }: MapLayer): Html[] =>
    (mapper._geoData?.offMap[layer] ?? []).map(({ id, name, co, type = entity }) =>
      row({ title: name, detail: [label, co].filter(Boolean).join(' · '), press: call('_geoOpen', type, id) }),
    );
  openDialog({ id: 'geoOffMap', title: 'Not on the map', width: 480, body: html`${_geoLayers().map(ofLayer)}` });
}

/** The rows and what is said of them; the filters stay as they are while somebody types. */
export function drawRows(): Html {
  const rows = _geoRows();
  const isCut = _geoScopeStates().some((state) => mapper._geoData?.states[state]?.capped);
  const notes = [
    rows.length > mostRows && `Showing the first ${mostRows} of ${rows.length.toLocaleString('en-US')}. Narrow the list to see others.`,
    offTheMap(),
    isCut && 'Some cities hold more records than are listed; the counts on the map are whole.',
  ].filter(Boolean);
  return html`<p class="geo-note">${counted(rows.length, 'record')}${mapper._geoOnly && html` · ${mapper._geoOnly.label} ${button({ label: 'Show all', small: true, press: call('_geoOnlyClear') })}`}</p>
    ${notes.map((note) => html`<p class="hint">${note}</p>`)}
    <table class="geo-table"><tbody>${rows.slice(0, mostRows).map(drawRow)}</tbody></table>
    ${!rows.length && html`<p class="hint">${mapper._geoFocus && !_geoScopeStates().length ? 'The map shows what stands in a state of the USA, and nothing of this does.' : 'No records here. Clear a filter, or pick other states.'}</p>`}`;
}

export function _geoGridHtml(): Html {
  return html`<div id="geoGrid">
    <div id="geoBulk">${mapper._geoGridSel.size > 0 && bulkBar()}</div>
    <div class="geo-filters">
      <input type="checkbox" class="chk" aria-label="Tick all that show" onchange="${call('_geoGridTickAll', checked)}" />
      ${filter('name', 'Name')}${filter('co', 'Company')}${filter('city', 'City')}
    </div>
    <div id="geoRows">${drawRows()}</div>
  </div>`;
}

/** The tick above the rows is for all of them: it goes with the first that is unticked. */
function untickAll(): void {
  const all = document.querySelector<HTMLInputElement>('.geo-filters .chk');
  if (all) all.checked = false;
}

/** Draws the rows anew, and the bar for the ticked ones. */
export function _geoGridRepaint(): void {
  const [rows, bar] = [document.getElementById('geoRows'), document.getElementById('geoBulk')];
  wasTouched(document.getElementById('panel-geomap'));
  if (rows) rows.innerHTML = drawRows().text;
  if (bar) bar.innerHTML = mapper._geoGridSel.size ? bulkBar().text : '';
  if (!mapper._geoGridSel.size) untickAll();
}

export function _geoFilterSet(key: 'name' | 'co' | 'city', typed: string): void {
  mapper._geoFilter[key] = typed.trim().toLowerCase();
  mapper._geoGridSel.clear();
  _geoGridRepaint();
}

export function _geoGridTick(key: string, isOn: boolean): void {
  if (isOn) mapper._geoGridSel.add(key);
  else {
    mapper._geoGridSel.delete(key);
    untickAll();
  }
  const picks = ['geoListPick', 'geoSeqPick'].map((id) => [id, typed(id)] as const);
  wasTouched(document.getElementById('panel-geomap'));
  drawInto('geoBulk', mapper._geoGridSel.size ? bulkBar() : '');
  // What was chosen for the ticked ones is meant for this one too.
  for (const [id, chosen] of picks) if (chosen) setValue(id, chosen);
}

export function _geoGridTickAll(isOn: boolean): void {
  mapper._geoGridSel = new Set(
    isOn
      ? _geoRows()
          .slice(0, mostRows)
          .map(({ type, id }) => `${type}:${id}`)
      : [],
  );
  _geoGridRepaint();
}

export function _geoOnlyClear(): void {
  Object.assign(mapper, viewBefore(), { _geoOnly: null });
  saveLayersOff();
  void on._geoMapRender();
}
