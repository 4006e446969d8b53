import { ask } from '#core/page/ask.ts';
import { keep, kept } from '#core/page/kept.ts';
import { address } from '#core/shared/addresses.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { mapToken } from '../../shared/territory.ts';

export interface Coordinate {
  latitude: number;
  longitude: number;
}
export interface Region {
  center: Coordinate;
  span: { latitudeDelta: number; longitudeDelta: number };
}
export interface Marker {
  data?: unknown;
  addEventListener(type: 'select', listener: () => void): void;
}
export interface AppleMap {
  region: Region;
  center: Coordinate;
  setRegionAnimated(region: Region, animated?: boolean): void;
  setCenterAnimated(center: Coordinate, animated?: boolean): void;
  convertPointOnPageToCoordinate(point: DOMPoint): Coordinate;
  addAnnotation(marker: Marker): void;
  showItems(markers: readonly Marker[], options: object): void;
}
/** What the app uses of Apple's library. */
export interface MapKit {
  init(options: { authorizationCallback(done: (token: string) => void): void }): void;
  Map: new (element: HTMLElement, options: object) => AppleMap;
  Coordinate: new (latitude: number, longitude: number) => Coordinate;
  CoordinateSpan: new (latitude: number, longitude: number) => Region['span'];
  CoordinateRegion: new (center: Coordinate, span: Region['span']) => Region;
  Padding: new (top: number, right: number, bottom: number, left: number) => object;
  MarkerAnnotation: new (at: Coordinate, options: object) => Marker;
  Geocoder: new (options: object) => {
    lookup(query: string, done: (error: unknown, found?: { results: { coordinate: Coordinate }[] }) => void): void;
  };
}

/** The token and its end, the one loading of the library, and the one geocoder. */
export const _mk: { tok: string; exp: number; ready?: Promise<MapKit>; geo?: InstanceType<MapKit['Geocoder']> } = { tok: '', exp: 0 };

export async function _mkToken(): Promise<string> {
  if (_mk.tok && Date.now() < _mk.exp - 60_000) return _mk.tok;
  const answer = await ask(mapToken, {});
  if (!answer.ok || !answer.token) throw new Error((answer.ok ? '' : answer.error) || 'no token');
  _mk.tok = answer.token;
  _mk.exp = Date.now() + (Number(answer.ttl) || 1800) * 1000;
  return _mk.tok;
}

const loaded = (): MapKit | undefined => (window as { mapkit?: MapKit }).mapkit;

async function load(): Promise<MapKit> {
  if (!loaded()) {
    const config = await ask(readConfig, {});
    const script = Object.assign(document.createElement('script'), {
      src: address(config as never, 'mapKitUrl'),
      crossOrigin: 'anonymous',
    });
    await new Promise<void>((done, failed) => {
      script.addEventListener('load', () => done());
      script.addEventListener('error', () => failed(new Error('could not load MapKit JS')));
      document.head.append(script);
    });
  }
  const library = loaded();
  if (!library) throw new Error('could not load MapKit JS');
  await _mkToken();
  library.init({ authorizationCallback: (done) => void _mkToken().then(done, () => {}) });
  _mk.geo = new library.Geocoder({ language: 'en-US' });
  return library;
}

/** Apple's library, loaded once for the page; after a failure the next call tries again. */
export function _mkLoad(): Promise<MapKit> {
  _mk.ready ??= load().catch((error: unknown) => {
    delete _mk.ready;
    throw error;
  });
  return _mk.ready;
}

const key = 'zovira_mapkit_ll';
const mostPlaces = 2000;
export interface Place {
  lat: number;
  lng: number;
}

function known(): Map<string, Place> {
  try {
    return new Map(Object.entries(JSON.parse(kept(key) ?? '{}') as { [query: string]: Place }));
  } catch {
    return new Map();
  }
}

/** Where an address is; each is asked of Apple once. Never fails. */
export async function _mkGeocode(address: string): Promise<Place | undefined> {
  const query = address.trim();
  const before = known().get(query);
  if (before || !query) return before;
  const coordinate = await new Promise<Coordinate | undefined>((done) => {
    if (_mk.geo) _mk.geo.lookup(query, (error, found) => done(error ? undefined : found?.results[0]?.coordinate));
    else done(undefined);
  });
  if (!coordinate) return undefined;
  const place = { lat: coordinate.latitude, lng: coordinate.longitude };
  const places = known().set(query, place);
  for (const oldest of [...places.keys()].slice(0, places.size - mostPlaces)) places.delete(oldest);
  keep(key, JSON.stringify(Object.fromEntries(places)));
  return place;
}

/** Light or dark, as the app is. */
export function _mkScheme(): 'light' | 'dark' {
  return document.documentElement.dataset['light'] ? 'light' : 'dark';
}
