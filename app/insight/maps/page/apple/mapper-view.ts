import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { homesLayer, homesOnMap, noCity, placeHome, type MapHome, type MapRow } from '../../shared/territory.ts';
import { _geoGridRepaint } from '../mapper/grid.ts';
import { _geoLayerBy, _geoLayerOn, _geoOnIds, _geoPlaceIsZip, _geoScopeStates, mapper } from '../mapper/state.ts';
import { _mkGeocode, _mkLoad, _mkScheme, type AppleMap, type MapKit, type Marker } from './library.ts';

interface CityPin {
  /** What Apple is asked for. */
  q: string;
  city: string;
  st: string;
  n: number;
  color: string;
  recs: (MapRow & { type: string; label: string; color: string })[];
}
const mostPins = 400;
const usual = '#7c3aed';

/** A pin for each city in scope, the fullest first. */
export function _mkCities(): CityPin[] {
  if (_geoPlaceIsZip()) return [];
  // Homes have pins of their own.
  const layers = _geoOnIds().filter((id) => id !== homesLayer);
  const pins = _geoScopeStates().flatMap((st) =>
    Object.entries(mapper._geoData?.states[st]?.cities ?? {}).flatMap(([key, { label, counts, by }]): CityPin[] => {
      const count = (id: string): number => counts[id] ?? by[id]?.length ?? 0;
      const n = layers.reduce((sum, id) => sum + count(id), 0);
      if (!n || key === noCity || (mapper._geoPlace && key !== mapper._geoPlace)) return [];
      const top = layers.reduce((best, id) => (count(id) > count(best) ? id : best), layers[0]!);
      const recs = layers.flatMap((id) => {
        const { entity: type = '', label: layer = '', color = usual } = _geoLayerBy(id) ?? {};
        return (by[id] ?? []).map((row) => ({ ...row, type, label: layer, color }));
      });
      return [{ q: `${label}, ${st}`, city: label, st, n, color: _geoLayerBy(top)?.color ?? usual, recs: recs.slice(0, 12) }];
    }),
  );
  return pins.toSorted((a, b) => b.n - a.n).slice(0, mostPins);
}

/** Lists who is in a city, in the bubble over its pin. */
export const _mkCallout = {
  calloutContentForAnnotation({ data }: Marker): HTMLElement {
    const { city, st, n, recs } = data as CityPin;
    const box = Object.assign(document.createElement('div'), { className: 'apple-callout' });
    box.addEventListener('click', (press) => press.stopPropagation());
    box.innerHTML = html`<h4>${city}, ${st}</h4>
      <p>${n} ${n === 1 ? 'record' : 'records'}</p>
      ${recs.map(
        ({ type, id, name, co, label, color }) =>
          html`<button type="button" onclick="${call('_geoOpen', type, id)}"><i class="geo-dot" style="background:${color}"></i><b>${name}</b>${type !== 'company' && co && ` · ${co}`} · ${label || type}</button>`,
      )}
      ${n > recs.length && html`<p class="hint">+${n - recs.length} more — in the list below</p>`}`.text;
    return box;
  },
};

/** The wheel zooms about the pointer; with Ctrl or Cmd the library does as it always does. */
export function _mkWheelZoom(map: AppleMap, element: HTMLElement): void {
  const turn = (wheel: WheelEvent): void => {
    if (wheel.ctrlKey || wheel.metaKey) return;
    wheel.preventDefault();
    wheel.stopPropagation();
    const factor = Math.exp(0.006 * Math.max(-60, Math.min(60, wheel.deltaY)));
    const point = new DOMPoint(wheel.pageX, wheel.pageY);
    const before = map.convertPointOnPageToCoordinate(point);
    const { center, span } = map.region;
    const within = (value: number, most: number): number => Math.max(0.002, Math.min(most, value * factor));
    const next = { latitudeDelta: within(span.latitudeDelta, 60), longitudeDelta: within(span.longitudeDelta, 120) };
    map.setRegionAnimated({ ...map.region, center, span: { ...span, ...next } }, false);
    const after = map.convertPointOnPageToCoordinate(point);
    const moved = {
      latitude: map.center.latitude + before.latitude - after.latitude,
      longitude: map.center.longitude + before.longitude - after.longitude,
    };
    map.setCenterAnimated(Object.assign(Object.create(Object.getPrototypeOf(map.center) as object) as typeof map.center, moved), false);
  };
  element.addEventListener('wheel', turn, { capture: true, passive: false });
}

/** Each drawing has a number; one that a newer has passed places nothing more. */
let _mkRun = 0;

function say(text: string): void {
  const status = document.getElementById('geoAppleStatus');
  if (status) status.textContent = text;
}

function price(value: MapHome['price']): string {
  const digits = String(value ?? '').replace(/[^\d.]/g, '');
  return digits ? `$${Number(digits).toLocaleString('en-US')}` : '';
}

async function placeHomes(library: MapKit, map: AppleMap, isCurrent: () => boolean): Promise<void> {
  if (!_geoLayerOn(homesLayer)) return;
  const answer = await ask(homesOnMap, { states: _geoScopeStates().join(',') });
  const focus = mapper._geoFocus && new Set(mapper._geoFocus.ids);
  for (const home of answer.ok ? answer.homes : []) {
    const { type, id, address, city, state, zip, lat, lon, status = '', propertyId = '' } = home;
    if (focus && !focus.has(id) && !focus.has(propertyId)) continue;
    const stored = lat && lon ? { lat, lng: lon } : undefined;
    const at = stored ?? (await _mkGeocode([address, city, state, zip].filter(Boolean).join(', ')));
    if (!isCurrent()) return;
    if (!at) continue;
    if (!stored && propertyId) void ask(placeHome, { propertyId, lat: at.lat, lon: at.lng });
    const marker = new library.MarkerAnnotation(new library.Coordinate(at.lat, at.lng), {
      title: address,
      subtitle: [price(home.price), status].filter(Boolean).join(' · '),
      color: /sold|closed/i.test(status) ? '#8593ab' : usual,
      glyphText: '⌂',
      data: { type, id, address },
    });
    marker.addEventListener('select', () => void on._openEntityPage(type, id));
    map.addAnnotation(marker);
  }
}

function pickCity({ city, st }: CityPin): void {
  mapper._geoFilter.city = city.toLowerCase();
  mapper._geoGridSel.clear();
  mapper._geoSelStates[st] = true;
  _geoGridRepaint();
}

/** A map of the address in focus, else of the whole country. */
async function openMap(library: MapKit, holder: HTMLElement): Promise<AppleMap> {
  const map = new library.Map(holder, { showsMapTypeControl: false, isRotationEnabled: false, colorScheme: _mkScheme() });
  _mkWheelZoom(map, holder);
  const title = mapper._geoFocus?.addr;
  const focused = title ? await _mkGeocode(title) : undefined;
  const [center, span] = focused ? [focused, 0.01] : [{ lat: 39.5, lng: -98.35 }, 40];
  map.region = new library.CoordinateRegion(new library.Coordinate(center.lat, center.lng), new library.CoordinateSpan(span, span * 1.5));
  if (focused) map.addAnnotation(new library.MarkerAnnotation(new library.Coordinate(focused.lat, focused.lng), { title }));
  return map;
}

function cityMarker(library: MapKit, pin: CityPin, { lat, lng }: { lat: number; lng: number }): Marker {
  const { n, recs, city, st, color, q } = pin;
  const title = n === 1 ? recs[0]?.co || recs[0]?.name || q : `${city}, ${st}`;
  const subtitle = n === 1 ? q : `${n} records`;
  const look = { title, subtitle, color, glyphText: n > 99 ? '99+' : String(n), callout: _mkCallout, data: pin };
  const marker = new library.MarkerAnnotation(new library.Coordinate(lat, lng), look);
  marker.addEventListener('select', () => pickCity(pin));
  return marker;
}

async function placeCities(library: MapKit, map: AppleMap, isCurrent: () => boolean): Promise<void> {
  const pins = _mkCities();
  for (const [at, pin] of pins.entries()) {
    const place = await _mkGeocode(pin.q);
    if (!isCurrent()) return;
    if (place) map.addAnnotation(cityMarker(library, pin, place));
    if ((at + 1) % 10 === 0 || at + 1 === pins.length) say(`Placing… ${at + 1} of ${pins.length}`);
  }
  say('');
}

export async function _mkMapperMount(): Promise<void> {
  const holder = document.getElementById('geoApple');
  if (!holder) return;
  const run = ++_mkRun;
  const isCurrent = (): boolean => run === _mkRun && holder.isConnected;
  try {
    const library = await _mkLoad();
    if (!isCurrent()) return;
    const map = await openMap(library, holder);
    await placeCities(library, map, isCurrent);
    if (isCurrent()) await placeHomes(library, map, isCurrent);
  } catch (error) {
    if (isCurrent()) say(error instanceof Error ? error.message : String(error));
  }
}
