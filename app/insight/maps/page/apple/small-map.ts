import { html, type Html } from '#core/page/html.ts';
import { _mkGeocode, _mkLoad, _mkScheme, type AppleMap, type MapKit, type Place } from './library.ts';
import { _mkOn } from './switch.ts';

export interface SmallMapOptions {
  /** The share of the width that something covers at the left. */
  padLeft?: number;
  noZoom?: boolean;
}
type Holder = HTMLElement & { _mkMap?: AppleMap };

/** Two ways out: the address on Apple's map, and how to get there. */
export function _appleMapsLinks(address: string, { style = 'margin-top:7px' }: { style?: string } = {}): Html {
  const place = address.trim();
  if (!place) return html``;
  const link = (label: string, key: string): Html =>
    html`<a href="https://maps.apple.com/?${key}=${encodeURIComponent(place)}" target="_blank" rel="noopener noreferrer">${label}</a>`;
  return html`<div class="apple-links" style="${style}">${link('◎ Open in Apple Maps', 'q')}${link('✈ Directions', 'daddr')}</div>`;
}

/** The card of an address: a map where Apple's maps are on, else the words alone. */
export function _appleMapsCardHtml(address: string, height = 200, fill = false): Html {
  const place = address.trim();
  if (!place) return html``;
  if (!_mkOn()) {
    return html`<div class="apple-off">${place}${_appleMapsLinks(place, { style: 'margin-top:8px' })}
      <p class="hint">Apple Maps inside the app is off (Mapper › Apple Maps) — nothing about this address leaves your Mac.</p></div>`;
  }
  const id = `mk_${Math.random().toString(36).slice(2, 9).padEnd(7, '0')}`;
  setTimeout(() => void _mkPlace(id, place));
  const size = fill ? `flex:1 0 ${height}px;min-height:${height}px` : `height:${height}px`;
  return html`<div class="apple-card" style="${fill ? `min-height:${height + 24}px` : ''}"><div id="${id}" class="apple-map" style="${size}"></div>${_appleMapsLinks(place)}</div>`;
}

function mapIn(library: MapKit, holder: Holder, { padLeft = 0, noZoom = false }: SmallMapOptions): AppleMap {
  holder.replaceChildren();
  const left = Math.round((holder.clientWidth || 400) * padLeft);
  const map = new library.Map(holder, {
    showsMapTypeControl: false,
    showsZoomControl: !noZoom,
    isRotationEnabled: false,
    colorScheme: _mkScheme(),
    ...(left && { padding: new library.Padding(0, 0, 0, left) }),
  });
  holder._mkMap = map;
  return map;
}

const around = (library: MapKit, { lat, lng }: Place): InstanceType<MapKit['CoordinateRegion']> =>
  new library.CoordinateRegion(new library.Coordinate(lat, lng), new library.CoordinateSpan(0.02, 0.02));

async function drawInto(id: string, work: (holder: Holder) => Promise<string | undefined>, links = html``): Promise<void> {
  const holder = document.getElementById(id) as Holder | null;
  if (!holder) return;
  const said = await work(holder).catch((error: unknown) => html`${error instanceof Error ? error.message : String(error)}${links}`);
  if (said) holder.innerHTML = html`<p class="hint">${said}</p>`.text;
}

export function _mkPlace(id: string, address: string, options: SmallMapOptions = {}): Promise<void> {
  const work = async (holder: Holder): Promise<string | undefined> => {
    const library = await _mkLoad();
    const place = await _mkGeocode(address);
    if (!place) return 'Apple Maps could not place this address.';
    const map = mapIn(library, holder, options);
    map.region = around(library, place);
    map.addAnnotation(new library.MarkerAnnotation(new library.Coordinate(place.lat, place.lng), { title: address }));
    return undefined;
  };
  return drawInto(id, work, _appleMapsLinks(address));
}

const mostStops = 24;

/** Numbered stops; one that can't be placed leaves a gap in the numbers. */
export function _mkPlaceMany(id: string, addresses: readonly string[], options: SmallMapOptions = {}): Promise<void> {
  return drawInto(id, async (holder) => {
    const library = await _mkLoad();
    const stops: { place: Place; number: number; address: string }[] = [];
    for (const [at, address] of addresses.slice(0, mostStops).entries()) {
      const place = await _mkGeocode(address);
      if (place) stops.push({ place, number: at + 1, address });
    }
    if (!stops.length) return 'Apple Maps could not place these stops.';
    const map = mapIn(library, holder, options);
    const markers = stops.map(({ place, number, address }) => {
      const look = { title: `Stop ${number}`, subtitle: address, glyphText: String(number), color: '#7c3aed' };
      const marker = new library.MarkerAnnotation(new library.Coordinate(place.lat, place.lng), look);
      map.addAnnotation(marker);
      return marker;
    });
    if (stops.length === 1) map.region = around(library, stops[0]!.place);
    else map.showItems(markers, { animate: false, padding: new library.Padding(28, 28, 28, 28) });
    return undefined;
  });
}
