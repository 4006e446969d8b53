// What public services say of a town or a neighbourhood, gathered side by side and each in a bounded time.
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { rawLines } from '#core/shared/raw-lines.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { _acsRead } from '#insight/maps/server/door.ts';
import { stateName } from '#insight/maps/shared/us-states.ts';
import { _areaNorm, _areaZips } from '#packs/homes/shared/area-pick.ts';
import type { Area } from '#packs/homes/shared/home-records.ts';
import {
  placeKinds,
  type AreaClimate,
  type AreaFacts,
  type AreaLead,
  type AreaPlace,
  type NamedPlace,
  type Near,
  type PlaceKind,
} from '../shared/area-page.ts';
import { _areaMetros } from './metros.ts';
import { _liJson, _liMiles, asGuest, askMap, toTenth, type MapElement } from './public-service.ts';

const AREA_FACTS_FRESH_MS = 30 * 86_400_000;
const readerMs = 40_000;
const dayMs = 86_400_000;
const usualRadius = 6000;
const mostNear = 14;
const longestLead = 2200;

type Point = Pick<AreaPlace, 'lat' | 'lon'>;
const withQuery = (base: string, query: { [key: string]: string }): string => `${base}?${new URLSearchParams(query)}`;

export const _areaFactsKey = ({ name, city, state, zips }: Area): string => JSON.stringify([name, city, state, zips].map(text));
const _areaStateName = (state: unknown): string => stateName(text(state)) ?? text(state);

/** Where an area lies: by its first zip, else its town, else its name. */
export async function _areaLocate(app: App, area: Area): Promise<AreaPlace | undefined> {
  const [zip] = _areaZips(area);
  const [name, city, state] = [text(area.name), text(area.city), text(area.state)];
  const tries: { [key: string]: string }[] = [
    ...(zip ? [{ postalcode: zip, country: 'us' }] : []),
    ...(city ? [{ city, state, country: 'us' }] : []),
    ...(name && _areaNorm(name) !== _areaNorm(city) ? [{ q: [name, city, state].filter(Boolean).join(', ') }] : []),
  ];
  const base = `${address(app.loadConfig(), 'nominatimUrl')}/search`;
  for (const asked of tries) {
    try {
      type Row = { lat?: string; lon?: string; display_name?: string; address?: { [part: string]: string } };
      const query = { ...asked, format: 'jsonv2', limit: '1', addressdetails: '1' };
      const [row] = await _liJson<Row[]>(app, withQuery(base, query), { headers: asGuest });
      const [lat, lon] = [Number(row?.lat), Number(row?.lon)];
      if (!row || !lat || !lon) continue;
      const at = row.address ?? {};
      return {
        lat,
        lon,
        display: text(row.display_name),
        town: firstText(at, 'city', 'town', 'village', 'hamlet') || city,
        county: text(at['county']).replace(/ County$/i, ''),
        via: Object.keys(asked)[0]!,
      };
    } catch {
      // The next try may still find it.
    }
  }
  return undefined;
}

/** How the encyclopedia begins on the area, else on its town. */
export async function _areaWiki(app: App, area: Area, place: AreaPlace | undefined): Promise<AreaLead | undefined> {
  const state = _areaStateName(area.state);
  const [name, city, town] = [text(area.name), text(area.city), place?.town ?? ''];
  const titled = (...parts: string[]): string => parts.filter(Boolean).join(', ');
  const titles = [
    ...(name && !/^\d{5}$/.test(name) && _areaNorm(name) !== _areaNorm(city) ? [titled(name, state), titled(name, city, state)] : []),
    ...(town && _areaNorm(town) !== _areaNorm(city) ? [titled(town, state)] : []),
    ...(city ? [titled(city, state)] : []),
  ];
  for (const title of new Set(titles)) {
    try {
      type Summary = {
        type?: string;
        title?: string;
        description?: string;
        extract?: string;
        content_urls?: { desktop?: { page?: string } };
      };
      const path = encodeURIComponent(title.replaceAll(' ', '_'));
      const url = `${address(app.loadConfig(), 'wikipediaUrl')}/api/rest_v1/page/summary/${path}`;
      const said = await _liJson<Summary>(app, url, { headers: asGuest });
      if (said.type === 'disambiguation' || !said.extract) continue;
      return {
        title: said.title || title,
        description: text(said.description),
        extract: said.extract.slice(0, longestLead),
        url: said.content_urls?.desktop?.page ?? '',
      };
    } catch {
      // No article under this title.
    }
  }
  return undefined;
}

const dullStart = /^(?:List of|Template:|Category:)|^K[A-Z]{3}(?:[- ]|$)/;
const dull = new RegExp(
  rawLines`
    \b(?:
      Unified School District|School District|census-designated|Census County Division|Assembly District|Senate District|Township|
      Zip Code|Fault|Oil Field|Gas Field|Sheriff|Police|Jail|Prison|Landfill|Substation|Cemetery|Superfund|Air Force|Naval|
      Shooting
    )\b
  `,
  'i',
);

/** What around a place has an article of its own, without what says nothing of living there. */
export async function _areaWikiNear(app: App, { lat, lon }: Point, skipTitle = ''): Promise<Near[]> {
  const query = {
    action: 'query',
    list: 'geosearch',
    gscoord: `${lat}|${lon}`,
    gsradius: '10000',
    gslimit: '20',
    format: 'json',
    origin: '*',
  };
  try {
    type Found = { query?: { geosearch?: { title?: string; dist?: number }[] } };
    const found = await _liJson<Found>(app, withQuery(`${address(app.loadConfig(), 'wikipediaUrl')}/w/api.php`, query), {
      headers: asGuest,
    });
    return (found.query?.geosearch ?? [])
      .flatMap(({ title = '', dist = 0 }) =>
        title && title !== skipTitle && !dullStart.test(title) && !dull.test(title) ? [{ title, mi: Math.round(dist / 160.934) / 10 }] : [],
      )
      .slice(0, mostNear);
  } catch {
    return [];
  }
}

interface KindOfPlace {
  most: number;
  /** What the map is asked: `R` stands for the radius, and LAT and LON for the point. */
  clause: string;
  holds(tags: { [tag: string]: string }): boolean;
}
const named = (filter: string): string => `nwr${filter}["name"](around:R,LAT,LON);`;
const oneOf =
  (tag: string, ...values: string[]) =>
  (tags: { [tag: string]: string }): boolean =>
    values.includes(tags[tag] ?? '');
/** An element is of the first kind that holds it. */
const AREA_PLACE_KINDS: { readonly [Kind in PlaceKind]: KindOfPlace } = {
  beaches: { most: 6, clause: named('["natural"="beach"]'), holds: oneOf('natural', 'beach') },
  parks: {
    most: 8,
    clause: named('["leisure"~"^(park|nature_reserve|dog_park)$"]'),
    holds: oneOf('leisure', 'park', 'nature_reserve', 'dog_park'),
  },
  trails: { most: 6, clause: 'relation["route"="hiking"]["name"](around:R,LAT,LON);', holds: oneOf('route', 'hiking') },
  attractions: {
    most: 6,
    clause: named('["tourism"~"^(attraction|museum|viewpoint|zoo|theme_park|aquarium)$"]'),
    holds: oneOf('tourism', 'attraction', 'museum', 'viewpoint', 'zoo', 'theme_park', 'aquarium'),
  },
  markets: { most: 6, clause: named('["amenity"="marketplace"]'), holds: oneOf('amenity', 'marketplace') },
  groceries: { most: 8, clause: named('["shop"="supermarket"]'), holds: oneOf('shop', 'supermarket') },
  hospitals: { most: 6, clause: named('["amenity"="hospital"]'), holds: oneOf('amenity', 'hospital') },
  colleges: { most: 6, clause: named('["amenity"~"^(college|university)$"]'), holds: oneOf('amenity', 'college', 'university') },
  libraries: { most: 6, clause: named('["amenity"="library"]'), holds: oneOf('amenity', 'library') },
  stations: { most: 6, clause: named('["railway"="station"]'), holds: oneOf('railway', 'station') },
  marinas: { most: 6, clause: named('["leisure"~"^(marina|golf_course)$"]'), holds: oneOf('leisure', 'marina', 'golf_course') },
  highways: {
    most: 6,
    clause: 'way["highway"~"^(motorway|trunk)$"]["ref"](around:R,LAT,LON);',
    holds: (tags) => oneOf('highway', 'motorway', 'trunk')(tags) && Boolean(tags['ref']),
  },
};

function placeOf({ lat, lon }: Point, { tags = {}, center, ...element }: MapElement, kind: PlaceKind): NamedPlace | undefined {
  const name = text(kind === 'highways' ? tags['ref'] : tags['name'])
    .split(';')[0]!
    .trim();
  const [ownLat, ownLon] = [element.lat ?? center?.lat, element.lon ?? center?.lon];
  const mi = ownLat === undefined || ownLon === undefined ? undefined : toTenth(_liMiles(lat, lon, ownLat, ownLon));
  return name ? { name, mi } : undefined;
}

/** The places of each kind around a point, the nearest first. */
export async function _areaPlaces(app: App, point: Point, radiusM: number = usualRadius): Promise<NonNullable<AreaFacts['places']>> {
  const fill = { R: `${Math.round(radiusM)}`, LAT: `${point.lat}`, LON: `${point.lon}` } as const;
  const clauses = placeKinds.map((kind) =>
    AREA_PLACE_KINDS[kind].clause.replaceAll(/LAT|LON|R/g, (token) => fill[token as keyof typeof fill]),
  );
  const elements = await askMap(app, `[out:json][timeout:40];(${clauses.join('')});out center tags 400;`);
  const places = Object.fromEntries(placeKinds.map((kind) => [kind, []])) as unknown as NonNullable<AreaFacts['places']>;
  for (const element of elements) {
    const kind = placeKinds.find((one) => AREA_PLACE_KINDS[one].holds(element.tags ?? {}));
    const place = kind && placeOf(point, element, kind);
    if (place && !places[kind].some(({ name }) => name.toLowerCase() === place.name.toLowerCase())) places[kind].push(place);
  }
  for (const kind of placeKinds)
    places[kind] = places[kind].toSorted((a, b) => (a.mi ?? 99) - (b.mi ?? 99)).slice(0, AREA_PLACE_KINDS[kind].most);
  return places;
}

/** The weather of the last year; undefined where nobody measured it. */
export async function _areaClimate(app: App, { lat, lon }: Point): Promise<AreaClimate | undefined> {
  const end = new Date(app.now() - 3 * dayMs);
  const start = new Date(end);
  start.setUTCFullYear(start.getUTCFullYear() - 1);
  const url = withQuery(`${address(app.loadConfig(), 'weatherArchiveUrl')}/archive`, {
    latitude: `${lat}`,
    longitude: `${lon}`,
    start_date: start.toISOString().slice(0, 10),
    end_date: end.toISOString().slice(0, 10),
    daily: 'temperature_2m_max,temperature_2m_min,precipitation_sum',
    temperature_unit: 'fahrenheit',
    precipitation_unit: 'inch',
    timezone: 'auto',
  });
  type Column = (number | null)[];
  type Daily = { time?: string[]; temperature_2m_max?: Column; temperature_2m_min?: Column; precipitation_sum?: Column };
  const { daily = {} } = await _liJson<{ daily?: Daily }>(app, url);
  const { time = [], temperature_2m_max: highs = [], temperature_2m_min: lows = [], precipitation_sum: rains = [] } = daily;
  if (!time.length) return undefined;
  const days = time.map((day, at) => ({ month: day.slice(5, 7), hi: highs[at], lo: lows[at], rain: rains[at] ?? 0 }));
  const measured = days.flatMap(({ month, hi, lo }) => (typeof hi === 'number' && typeof lo === 'number' ? [{ month, hi, lo }] : []));
  const mean = (wanted: string): AreaClimate['jul'] => {
    const own = measured.filter(({ month }) => month === wanted);
    const of = (key: 'hi' | 'lo'): number => Math.round(own.reduce((sum, day) => sum + day[key], 0) / own.length);
    return own.length ? { hi: of('hi'), lo: of('lo') } : undefined;
  };
  return {
    jul: mean('07'),
    jan: mean('01'),
    rainyDays: days.filter(({ rain }) => rain >= 0.1).length,
    hotDays: measured.filter(({ hi }) => hi >= 90).length,
    freezingDays: measured.filter(({ lo }) => lo <= 32).length,
    rainIn: toTenth(days.reduce((sum, { rain }) => sum + rain, 0)),
    days: time.length,
  };
}

/** Everything about an area. What fails or comes too late is a sentence among the errors; without any, it is kept a month. */
export async function _areaGather(app: App, area: Area, { force = false }: { force?: boolean } = {}): Promise<AreaFacts> {
  const key = _areaFactsKey(area);
  const kept = area.areaFacts;
  if (!force && kept?.at && !kept.errors?.length && kept.key === key && app.now() - Date.parse(kept.at) < AREA_FACTS_FRESH_MS) return kept;
  const facts: AreaFacts = { at: new Date(app.now()).toISOString(), key, near: [], metros: [], errors: [] };
  const loc = await _areaLocate(app, area);
  const [zip] = _areaZips(area);

  async function reader<Read>(label: string, read: () => Promise<Read>, keep: (found: Read) => void): Promise<void> {
    const late = Promise.withResolvers<'late'>();
    const timer = setTimeout(late.resolve, readerMs, 'late');
    try {
      const found = await Promise.race([read(), late.promise]);
      if (found === 'late') facts.errors.push(`${label}: no answer in ${readerMs / 1000} s`);
      else keep(found as Read);
    } catch (error) {
      facts.errors.push(`${label}: ${reasonOf(error)}`);
    } finally {
      clearTimeout(timer);
    }
  }
  const readers = [
    reader(
      'wikipedia',
      () => _areaWiki(app, area, loc),
      (wiki) => wiki && (facts.wiki = wiki),
    ),
  ];
  if (zip)
    readers.push(
      reader(
        'census',
        () => _acsRead(app, zip),
        (census) => 'none' in census || (facts.census = census),
      ),
    );
  if (loc) {
    Object.assign(facts, { loc, metros: _areaMetros(loc) });
    readers.push(
      reader(
        'wikipedia nearby',
        () => _areaWikiNear(app, loc),
        (near) => (facts.near = near),
      ),
      reader(
        'map',
        () => _areaPlaces(app, loc),
        (places) => (facts.places = places),
      ),
      reader(
        'weather',
        () => _areaClimate(app, loc),
        (climate) => climate && (facts.climate = climate),
      ),
    );
  } else facts.errors.push('could not place the area on the map');
  await Promise.all(readers);
  facts.near = facts.near.filter(({ title }) => title !== facts.wiki?.title);
  return facts;
}
