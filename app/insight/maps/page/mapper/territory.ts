import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { keep } from '#core/page/kept.ts';
import { openFloat } from '#core/page/kit.ts';
import { _zvAskP } from '#core/page/questions.ts';
import { wasTouched } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { offerUndo } from '#core/page/way-back.ts';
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
  cityOfPlace,
  clearFocus,
  mapper,
  marks,
  saved,
  saveLayersOff,
  saveTerritories,
} from './state.ts';

function unpick(): void {
  mapper._geoGridSel.clear();
  mapper._geoOnly = null;
}

export function _geoToggleLayer(id: string): void {
  if (mapper._geoOff[id]) delete mapper._geoOff[id];
  else mapper._geoOff[id] = 1;
  saveLayersOff();
  unpick();
  void _geoMapRender();
}

export async function _geoPlaceSet(typed: string): Promise<void> {
  mapper._geoPlace = typed.trim().toLowerCase().replace(/\s+/g, ' ');
  if (mapper._geoPlace) keep('zovira_geo_place', mapper._geoPlace);
  else localStorage.removeItem('zovira_geo_place');
  mapper._geoFilter.city = cityOfPlace();
  mapper._geoPlaceCities = null;
  if (_geoPlaceIsZip()) mapper._geoData = null;
  unpick();
  await _geoMapRender();
}

export function _geoPickState(state: string): void {
  if (mapper._geoSelStates[state]) delete mapper._geoSelStates[state];
  else mapper._geoSelStates[state] = true;
  unpick();
  void _geoMapRender();
}

/** The buttons tell how many states are picked, while the list of them is open. */
function relabel(): void {
  const count = _geoSelList().length;
  wasTouched(mapperPlace());
  for (const one of mapperPlace()?.querySelectorAll<HTMLElement>('[onclick^="_geoStatePickOpen"],[onclick="_geoTerrFocus()"]') ?? []) {
    one.textContent = withCount((one.textContent ?? '').replace(/\s*\(\d+\)$/, '').trim(), count);
  }
}

export function _geoStatePickOpen(opener: HTMLElement): void {
  const tick = ([code, name]: [string, string]): ReturnType<typeof html> =>
    html`<label class="tick"><input type="checkbox" class="chk" data-st="${code}" ${mapper._geoSelStates[code] && 'checked'} onchange="${call('_geoStatePickToggle', element)}" />${name}</label>`;
  openFloat(opener, {
    label: 'States',
    content: html`<div class="acts"><button type="button" class="btn small" onclick="${call('_geoStatePickClear')}">Clear</button></div>
      <div id="geoStatePickList">${Object.entries(US_STATES).map(tick)}</div>`,
    closed: () => void _geoMapRender(),
  });
}

export function _geoStatePickToggle(box: HTMLInputElement): void {
  const state = box.dataset['st'] ?? '';
  if (box.checked) mapper._geoSelStates[state] = true;
  else delete mapper._geoSelStates[state];
  unpick();
  relabel();
}

export function _geoStatePickClear(): void {
  mapper._geoSelStates = {};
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
  mapper._geoTerr = marks(states);
  mapper._geoTerrName = '';
  mapper._geoGridSel.clear();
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
  const name = (
    await _zvAskP('Name this territory', mapper._geoTerrName, { placeholder: 'e.g. Gulf Coast', hint, required: true })
  )?.trim();
  if (!name) return;
  saveTerritories([{ name, states }, ...saved().filter((one) => one.name.toLowerCase() !== name.toLowerCase())]);
  mapper._geoTerrName = name;
  _geoTerrPersist();
  showToast({
    kind: 'success',
    title: 'Territory saved',
    msg: `${name} — ${counted(states.length, 'state')}. Saved in this browser only.`,
  });
  await _geoMapRender();
}

export function _geoTerrClear(): void {
  mapper._geoTerr = {};
  mapper._geoTerrName = '';
  mapper._geoSelStates = {};
  mapper._geoGridSel.clear();
  _geoTerrPersist();
  void _geoMapRender();
}

export function _geoTerrLoad(name: string): void {
  if (!name) return _geoTerrClear();
  const territory = saved().find((one) => one.name === name);
  if (!territory) return;
  mapper._geoTerr = marks(territory.states);
  mapper._geoTerrName = name;
  mapper._geoSelStates = {};
  mapper._geoGridSel.clear();
  _geoTerrPersist();
  void _geoMapRender();
}

export function _geoTerrDelete(): void {
  const name = mapper._geoTerrName;
  if (!name) return;
  const before = saved();
  saveTerritories(before.filter((one) => one.name !== name));
  mapper._geoTerrName = '';
  _geoTerrPersist();
  const msg = `“${name}” is no longer in the list. The states stay in view, and no records were touched.`;
  offerUndo({ kind: 'info', title: 'Saved territory removed', msg }, () => {
    const removed = before.filter((one) => one.name === name);
    // Another may have been saved under its name since.
    saveTerritories([...removed, ...saved().filter((one) => one.name !== name)]);
    void _geoMapRender();
  });
  void _geoMapRender();
}

export function _geoFocusClear(): void {
  clearFocus();
  void _geoMapRender();
}

export function _geoOpen(type: string, id: string): void {
  document.querySelector<HTMLDialogElement>('#geoOffMap')?.close();
  void on._openEntityPage(type, id);
}
