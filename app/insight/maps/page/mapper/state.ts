import { ask } from '#core/page/ask.ts';
import { keep, kept } from '#core/page/kept.ts';
import { allLists } from '#book/lists/shared/list-routes.ts';
import { sequenceList, type Sequence } from '#outreach/sequences/shared/sequence.ts';
import { geoMap, noCity, zipCities, type MapData, type MapLayer } from '../../shared/territory.ts';
import { US_STATES } from '../../shared/us-states.ts';
import { storedFocus, storeFocus, type Focus } from '../focus.ts';

export interface GeoData extends MapData {
  _lists: { id: string; name?: string; type?: string }[];
  _sequences: Sequence[];
}
export interface GeoRow {
  type: string;
  layer: string;
  layerLabel: string;
  color: string;
  id: string;
  name: string;
  co: string;
  city: string;
  st: string;
}
interface Territory {
  name: string;
  states: string[];
}
type Marks = { [key: string]: true | 1 };

interface GeoState {
  /** Null data is read again at the next drawing. */
  data: GeoData | null;
  /** The picked states. */
  selStates: Marks;
  /** The states of the territory in focus, and its name where it was saved. */
  terr: Marks;
  terrName: string;
  /** The layers that are hidden. */
  off: Marks;
  filter: { name: string; co: string; city: string };
  /** Only these records show in the grid. */
  only: { type: string; ids: Set<string>; label: string } | null;
  /** The ticked rows, as `type:id`. */
  gridSel: Set<string>;
  /** A city, or a postal code with its cities. */
  place: string;
  placeCities: string[] | null;
  focus: Focus | null;
}
/** What the Mapper shows. */
export const geo: GeoState = {
  data: null,
  selStates: {},
  terr: {},
  terrName: '',
  off: {},
  filter: { name: '', co: '', city: '' },
  only: null,
  gridSel: new Set(),
  place: '',
  placeCities: null,
  focus: null,
};

function read<Value>(key: string, otherwise: Value): Value {
  try {
    return (JSON.parse(kept(key) ?? 'null') as Value | null) ?? otherwise;
  } catch {
    return otherwise;
  }
}
const territoryKey = 'zovira_geo_territory';

/** Takes up what this browser keeps of the map. */
export function restore(): void {
  geo.off = read<Marks>('zovira_geo_layers_off', {});
  geo.place = kept('zovira_geo_place') ?? '';
  geo.filter.city = _geoPlaceIsZip() ? '' : geo.place;
  const { name, states } = read<Territory>(territoryKey, { name: '', states: [] });
  [geo.terr, geo.terrName] = [marks(states), name];
  geo.focus = storedFocus();
}

export const marks = (states: readonly string[]): Marks => Object.fromEntries(states.map((state) => [state, true]));
export const saved = (): Territory[] => read<Territory[]>('zovira_geo_territories', []);
export const saveTerritories = (list: readonly Territory[]): void => keep('zovira_geo_territories', JSON.stringify(list.slice(0, 40)));
export const saveLayersOff = (): void => keep('zovira_geo_layers_off', JSON.stringify(geo.off));
export function _geoTerrPersist(): void {
  keep(territoryKey, JSON.stringify({ name: geo.terrName, states: _geoTerrList() }));
}

export async function load(): Promise<string | undefined> {
  const { focus } = geo;
  const [map, lists, sequences] = await Promise.all([
    ask(geoMap, focus ? { ids: focus.ids } : {}),
    ask(allLists, {}),
    ask(sequenceList, {}),
  ]);
  if (!map.ok) return map.error;
  geo.data = { ...map, _lists: lists.ok ? lists.lists : [], _sequences: sequences.ok ? sequences.sequences : [] };
  if (_geoPlaceIsZip() && !geo.placeCities) {
    const answer = await ask(zipCities, { zip: geo.place });
    geo.placeCities = answer.ok ? answer.cities : null;
  }
  return undefined;
}

export function clearFocus(): void {
  geo.focus = null;
  storeFocus(null);
  geo.data = null;
}

export const _geoPlaceIsZip = (): boolean => /^\d{5}$/.test(geo.place);
export const _geoStName = (state: string): string => US_STATES[state] ?? state;
export const _geoLayers = (): MapLayer[] => geo.data?.layers ?? [];
export const _geoLayerBy = (id: string): MapLayer | undefined => _geoLayers().find((layer) => layer.id === id);
export const _geoLayerOn = (id: string): boolean => !geo.off[id];
export const _geoOnIds = (): string[] => _geoLayers().flatMap(({ id }) => (_geoLayerOn(id) ? id : []));
export const _geoTerrList = (): string[] => Object.keys(geo.terr);
export const _geoTerrOn = (): boolean => _geoTerrList().length > 0;
export const _geoTerrHas = (state: string): boolean => !_geoTerrOn() || Boolean(geo.terr[state]);
export const _geoSelList = (): string[] => Object.keys(geo.selStates);

/** A state's records in the layers that show. */
export function _geoCount(state: string): number {
  const counts = geo.data?.states[state]?.counts ?? {};
  return _geoOnIds().reduce((sum, id) => sum + (counts[id] ?? 0), 0);
}

/** The picked states, else the territory, else all that hold anything. */
export function _geoScopeStates(): string[] {
  const picked = _geoSelList().filter(_geoTerrHas);
  if (picked.length) return picked;
  return _geoTerrOn() ? _geoTerrList() : Object.keys(geo.data?.states ?? {});
}

const inOrder = new Intl.Collator();
let rowsKey = '';
let sorted: GeoRow[] = [];

/** Every record in scope, by name; put in order once for a scope, whatever is typed into the filters. */
function scopeRows(): GeoRow[] {
  const [states, layers] = [_geoScopeStates(), _geoOnIds()];
  const key = JSON.stringify([states, layers, geo.data?.scanned]);
  if (key === rowsKey && lastData === geo.data) return sorted;
  [rowsKey, lastData] = [key, geo.data];
  const rows: GeoRow[] = [];
  for (const st of states) {
    for (const { label, by } of Object.values(geo.data?.states[st]?.cities ?? {})) {
      for (const layer of layers) {
        const { entity, label: layerLabel, color } = _geoLayerBy(layer)!;
        const city = label === noCity ? '' : label;
        for (const { id, name, co, type = entity } of by[layer] ?? []) {
          rows.push({ type, layer, layerLabel, color, id, name, co: co || (type === 'company' ? name : ''), city, st });
        }
      }
    }
  }
  return (sorted = rows.toSorted((a, b) => inOrder.compare(a.name, b.name)));
}
let lastData: GeoData | null = null;

export function _geoRows(): GeoRow[] {
  const { only, filter, placeCities } = geo;
  const holds = (text: string, part: string): boolean => !part || text.toLowerCase().includes(part);
  return scopeRows().filter(
    ({ type, id, name, co, city }) =>
      (!only || (type === only.type && only.ids.has(id))) &&
      holds(name, filter.name) &&
      holds(co, filter.co) &&
      holds(city, filter.city) &&
      (!_geoPlaceIsZip() || !placeCities || placeCities.includes(city.trim().toLowerCase())),
  );
}

export function _geoSelItems(): GeoRow[] {
  return _geoRows().filter(({ type, id }) => geo.gridSel.has(`${type}:${id}`));
}
