import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { keep } from '#core/page/kept.ts';
import { openFloat } from '#core/page/kit.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { US_STATES } from '../../shared/us-states.ts';
import { withCount } from './draw.ts';
import { _geoMapRender, mapperPlace } from './render.ts';
import {
  _geoPlaceIsZip,
  _geoSelList,
  _geoTerrList,
  _geoTerrOn,
  _geoTerrPersist,
  clearFocus,
  geo,
  marks,
  saved,
  saveLayersOff,
  saveTerritories,
} from './state.ts';

function unpick(): void {
  geo.gridSel.clear();
  geo.only = null;
}

export function _geoToggleLayer(id: string): void {
  if (geo.off[id]) delete geo.off[id];
  else geo.off[id] = 1;
  saveLayersOff();
  unpick();
  void _geoMapRender();
}

export async function _geoPlaceSet(typed: string): Promise<void> {
  geo.place = typed.trim().toLowerCase().replace(/\s+/g, ' ');
  if (geo.place) keep('zovira_geo_place', geo.place);
  else localStorage.removeItem('zovira_geo_place');
  geo.filter.city = _geoPlaceIsZip() ? '' : geo.place;
  geo.placeCities = null;
  if (_geoPlaceIsZip()) geo.data = null;
  unpick();
  await _geoMapRender();
}

export function _geoPickState(state: string): void {
  if (geo.selStates[state]) delete geo.selStates[state];
  else geo.selStates[state] = true;
  unpick();
  void _geoMapRender();
}

/** The buttons tell how many states are picked, while the list of them is open. */
function relabel(): void {
  const count = _geoSelList().length;
  for (const one of mapperPlace()?.querySelectorAll<HTMLElement>('[onclick^="_geoStatePickOpen"],[onclick="_geoTerrFocus()"]') ?? []) {
    one.textContent = withCount((one.textContent ?? '').replace(/\s*\(\d+\)$/, '').trim(), count);
  }
}

export function _geoStatePickOpen(opener: HTMLElement): void {
  const tick = ([code, name]: [string, string]): ReturnType<typeof html> =>
    html`<label class="tick"><input type="checkbox" class="chk" data-st="${code}" ${geo.selStates[code] && 'checked'} onchange="${call('_geoStatePickToggle', element)}" />${name}</label>`;
  openFloat(opener, {
    label: 'States',
    content: html`<div class="acts"><button type="button" class="btn small" onclick="${call('_geoStatePickClear')}">Clear</button></div>
      <div id="geoStatePickList">${Object.entries(US_STATES).map(tick)}</div>`,
    closed: () => void _geoMapRender(),
  });
}

export function _geoStatePickToggle(box: HTMLInputElement): void {
  const state = box.dataset['st'] ?? '';
  if (box.checked) geo.selStates[state] = true;
  else delete geo.selStates[state];
  unpick();
  relabel();
}

export function _geoStatePickClear(): void {
  geo.selStates = {};
  unpick();
  for (const box of document.querySelectorAll<HTMLInputElement>('#geoStatePickList input')) box.checked = false;
  relabel();
}

export function _geoTerrFocus(): void {
  const states = _geoSelList();
  if (!states.length) {
    const msg = 'Pick the states you work (Pick states…), then Focus — the map zooms to just those.';
    return void showToast({ kind: 'warning', title: 'Pick states first', msg });
  }
  geo.terr = marks(states);
  geo.terrName = '';
  geo.gridSel.clear();
  _geoTerrPersist();
  void _geoMapRender();
}

export async function _geoTerrSave(): Promise<void> {
  if (!_geoTerrOn()) {
    const msg = 'Focus a set of states first, then save it as a territory.';
    return void showToast({ kind: 'warning', title: 'Nothing to save', msg });
  }
  const states = _geoTerrList();
  const hint = `${states.join(', ')} — saved in this browser, on this machine.`;
  const name = (await _zvAskP('Name this territory', geo.terrName, { placeholder: 'e.g. Gulf Coast', hint }))?.trim();
  if (!name) return;
  saveTerritories([{ name, states }, ...saved().filter((one) => one.name.toLowerCase() !== name.toLowerCase())]);
  geo.terrName = name;
  _geoTerrPersist();
  showToast({
    kind: 'success',
    title: 'Territory saved',
    msg: `${name} — ${counted(states.length, 'state')}. Saved in this browser only.`,
  });
  await _geoMapRender();
}

export function _geoTerrClear(): void {
  geo.terr = {};
  geo.terrName = '';
  geo.selStates = {};
  geo.gridSel.clear();
  _geoTerrPersist();
  void _geoMapRender();
}

export function _geoTerrLoad(name: string): void {
  if (!name) return _geoTerrClear();
  const territory = saved().find((one) => one.name === name);
  if (!territory) return;
  geo.terr = marks(territory.states);
  geo.terrName = name;
  geo.selStates = {};
  geo.gridSel.clear();
  _geoTerrPersist();
  void _geoMapRender();
}

export function _geoTerrDelete(): void {
  const name = geo.terrName;
  if (!name) return;
  saveTerritories(saved().filter((one) => one.name !== name));
  geo.terrName = '';
  _geoTerrPersist();
  const msg = `“${name}” is no longer in the list. The states stay in view, and no records were touched.`;
  showToast({ kind: 'info', title: 'Saved territory removed', msg });
  void _geoMapRender();
}

export function _geoFocusClear(): void {
  clearFocus();
  void _geoMapRender();
}

export function _geoOpen(type: string, id: string): void {
  void on._openEntityPage(type, id);
}
