import { ask, askAgain } from '#core/page/ask.ts';
import { keep, kept } from '#core/page/kept.ts';
import { allLists } from '#book/lists/shared/list-routes.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { sequenceList, type Sequence } from '#outreach/sequences/shared/sequence.ts';
import { geoMap, noCity, zipCities, type MapData, type MapLayer, type MoveKey } from '../../shared/territory.ts';
import { US_STATES } from '../../shared/us-states.ts';
import { storedFocus, storeFocus, type Focus } from '../focus.ts';
import { knowSequences } from './sequences.ts';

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
type View = Pick<GeoState, '_geoSelStates' | '_geoOff'>;

interface GeoState {
  /** Null data is read again at the next drawing. */
  _geoData: GeoData | null;
  /** The picked states. */
  _geoSelStates: Marks;
  /** The states of the territory in focus, and its name where it was saved. */
  _geoTerr: Marks;
  _geoTerrName: string;
  /** The layers that are hidden. */
  _geoOff: Marks;
  _geoFilter: { name: string; co: string; city: string };
  /** Only these records show in the grid, those of a next move where it names one; with the map as it was before them. */
  _geoOnly: { type: string; ids: Set<string>; label: string; before: View; move?: MoveKey } | null;
  /** The ticked rows, as `type:id`. */
  _geoGridSel: Set<string>;
  /** A city, or a postal code with its cities. */
  _geoPlace: string;
  _geoPlaceCities: string[] | null;
  _geoFocus: Focus | null;
}
/** What the Mapper shows. */
export const mapper: GeoState = {
  _geoData: null,
  _geoSelStates: {},
  _geoTerr: {},
  _geoTerrName: '',
  _geoOff: {},
  _geoFilter: { name: '', co: '', city: '' },
  _geoOnly: null,
  _geoGridSel: new Set(),
  _geoPlace: '',
  _geoPlaceCities: null,
  _geoFocus: null,
};

/** What the map goes back to after a suggestion, or after several. */
export const viewBefore = (): View => mapper._geoOnly?.before ?? { _geoSelStates: mapper._geoSelStates, _geoOff: mapper._geoOff };

function read<Value>(key: string, otherwise: Value): Value {
  try {
    return (JSON.parse(kept(key) ?? 'null') as Value | null) ?? otherwise;
  } catch {
    return otherwise;
  }
}
const territoryKey = 'zovira_geo_territory';

/** Takes up what this browser keeps of the map. Records that another screen handed over show whole, whatever it showed before. */
export function restore(): void {
  Object.assign(mapper, {
    _geoOff: {},
    _geoPlace: '',
    _geoPlaceCities: null,
    _geoTerr: {},
    _geoTerrName: '',
    _geoSelStates: {},
    _geoOnly: null,
  });
  mapper._geoFilter = { name: '', co: '', city: '' };
  mapper._geoGridSel.clear();
  mapper._geoFocus = storedFocus();
  if (mapper._geoFocus) return;
  mapper._geoOff = read<Marks>('zovira_geo_layers_off', {});
  mapper._geoPlace = kept('zovira_geo_place') ?? '';
  mapper._geoFilter.city = cityOfPlace();
  const { name, states } = read<Territory>(territoryKey, { name: '', states: [] });
  [mapper._geoTerr, mapper._geoTerrName] = [marks(states), name];
}

export const marks = (states: readonly string[]): Marks => Object.fromEntries(states.map((state) => [state, true]));
export const saved = (): Territory[] => read<Territory[]>('zovira_geo_territories', []);
export const saveTerritories = (list: readonly Territory[]): void => keep('zovira_geo_territories', JSON.stringify(list.slice(0, 40)));
export const saveLayersOff = (): void => keep('zovira_geo_layers_off', JSON.stringify(mapper._geoOff));
export function _geoTerrPersist(): void {
  keep(territoryKey, JSON.stringify({ name: mapper._geoTerrName, states: _geoTerrList() }));
}

export async function load(): Promise<string | undefined> {
  const { _geoFocus } = mapper;
  const [map, lists, sequences] = await Promise.all([
    askAgain(geoMap, _geoFocus ? { ids: _geoFocus.ids } : {}),
    ask(allLists, {}),
    ask(sequenceList, {}),
  ]);
  if (!map.ok) return map.error;
  if (sequences.ok) knowSequences(sequences.sequences);
  mapper._geoData = { ...map, _lists: lists.ok ? lists.lists : [], _sequences: sequences.ok ? sequences.sequences : [] };
  if (_geoPlaceIsZip() && !mapper._geoPlaceCities) {
    const answer = await ask(zipCities, { zip: mapper._geoPlace });
    mapper._geoPlaceCities = answer.ok ? answer.cities : null;
  }
  return undefined;
}

export function clearFocus(): void {
  storeFocus(null);
  restore();
  mapper._geoData = null;
}

/** A place that was typed narrows what is asked for by its own name no more. */
export function leavePlace(): void {
  mapper._geoPlace = '';
  mapper._geoPlaceCities = null;
  localStorage.removeItem('zovira_geo_place');
}

export const _geoPlaceIsZip = (): boolean => /^\d{5}$/.test(mapper._geoPlace);
/** What a typed place narrows the cities by: of "Portland, OR", its city. */
export const cityOfPlace = (): string => (_geoPlaceIsZip() ? '' : mapper._geoPlace.replace(/,.*$/, '').trim());
export const _geoStName = (state: string): string => US_STATES[state] ?? state;
export const _geoLayers = (): MapLayer[] => mapper._geoData?.layers ?? [];
export const _geoLayerBy = (id: string): MapLayer | undefined => _geoLayers().find((layer) => layer.id === id);
export const _geoLayerOn = (id: string): boolean => !mapper._geoOff[id];
export const _geoOnIds = (): string[] => _geoLayers().flatMap(({ id }) => (_geoLayerOn(id) ? id : []));
export const _geoTerrList = (): string[] => Object.keys(mapper._geoTerr);
export const _geoTerrOn = (): boolean => _geoTerrList().length > 0;
export const _geoTerrHas = (state: string): boolean => !_geoTerrOn() || Boolean(mapper._geoTerr[state]);
export const _geoSelList = (): string[] => Object.keys(mapper._geoSelStates);

/** A state's records in the layers that show. */
export function _geoCount(state: string): number {
  const counts = mapper._geoData?.states[state]?.counts ?? {};
  return _geoOnIds().reduce((sum, id) => sum + (counts[id] ?? 0), 0);
}

/** The picked states, else the territory, else all that hold anything. */
export function _geoScopeStates(): string[] {
  const picked = _geoSelList().filter(_geoTerrHas);
  if (picked.length) return picked;
  return _geoTerrOn() ? _geoTerrList() : Object.keys(mapper._geoData?.states ?? {});
}

const inOrder = new Intl.Collator();
let rowsKey = '';
let sorted: GeoRow[] = [];

/** Every record in scope, by name; put in order once for a scope, whatever is typed into the filters. */
function scopeRows(): GeoRow[] {
  const [states, layers] = [_geoScopeStates(), _geoOnIds()];
  const key = JSON.stringify([states, layers, mapper._geoData?.scanned]);
  if (key === rowsKey && sortedFrom === mapper._geoData?.states) return sorted;
  [rowsKey, sortedFrom] = [key, mapper._geoData?.states];
  const rows: GeoRow[] = [];
  for (const st of states) {
    for (const { label, by } of Object.values(mapper._geoData?.states[st]?.cities ?? {})) {
      for (const layer of layers) {
        const { entity, label: layerLabel, color } = _geoLayerBy(layer)!;
        const city = label === noCity ? '' : label;
        for (const { id, name, co, type = entity } of by[layer] ?? []) {
          rows.push({ type, layer, layerLabel, color, id, name, co: co || (isAccount(type) ? name : ''), city, st });
        }
      }
    }
  }
  return (sorted = rows.toSorted((a, b) => inOrder.compare(a.name, b.name)));
}
let sortedFrom: GeoData['states'] | undefined;

export function _geoRows(): GeoRow[] {
  const { _geoOnly, _geoFilter, _geoPlaceCities } = mapper;
  const holds = (text: string, part: string): boolean => !part || text.toLowerCase().includes(part);
  return scopeRows().filter(
    ({ type, id, name, co, city }) =>
      (!_geoOnly || (type === _geoOnly.type && _geoOnly.ids.has(id))) &&
      holds(name, _geoFilter.name) &&
      holds(co, _geoFilter.co) &&
      holds(city, _geoFilter.city) &&
      (!_geoPlaceIsZip() || !_geoPlaceCities || _geoPlaceCities.includes(city.trim().toLowerCase())),
  );
}

export function _geoSelItems(): GeoRow[] {
  return _geoRows().filter(({ type, id }) => mapper._geoGridSel.has(`${type}:${id}`));
}
