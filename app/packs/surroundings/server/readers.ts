/** One reader for each section: each asks one public service, and fails with a short sentence to stand after its name. */
import { setTimeout as wait } from 'node:timers/promises';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { text, type Fields } from '#book/records/shared/first-text.ts';
import { _liJson, _liMiles, LI_OVERPASS, toTenth, type MapElement } from '#packs/areas/server/door.ts';
import { nearbyKinds, type Air, type Crime, type HomePoint, type Nearby, type NearbyKind, type School } from '../shared/surroundings.ts';

const mostSchools = 12;
const schoolFields = 'SCH_NAME,LEA_NAME,GSLO,GSHI,SCHOOL_LEVEL,TOTAL,STUTERATIO,CHARTER_TEXT,VIRTUAL,LCITY,SY_STATUS_TEXT';

interface Feature {
  attributes?: Fields;
  geometry?: { x?: number; y?: number };
}

/** `05` is the fifth grade; codes such as `N` and `M` say that there is none. */
const gradeOf = (code: unknown): string => (/^[NM-]/.test(text(code)) ? '' : text(code).replace(/^0/, ''));
const positive = (value: unknown): number => Math.max(0, Number(value) || 0);

export async function _liSchools(app: App, lat: number, lon: number): Promise<School[]> {
  const asked = new URLSearchParams({
    where: '1=1',
    geometry: `${lon},${lat}`,
    geometryType: 'esriGeometryPoint',
    inSR: '4326',
    distance: '3',
    units: 'esriSRUnit_StatuteMile',
    outFields: schoolFields,
    returnGeometry: 'true',
    outSR: '4326',
    f: 'json',
    resultRecordCount: '60',
  });
  const url = `${address(app.loadConfig(), 'schoolsUrl')}/query?${asked}`;
  const ask = () => _liJson<{ features?: Feature[]; error?: { message?: string; code?: number } }>(app, url);
  const answer = await ask().catch(() => wait(1500).then(ask));
  if (answer.error) throw new Error(`said ${answer.error.message || answer.error.code}`);
  const schools = (answer.features ?? []).flatMap(({ attributes = {}, geometry }): School[] => {
    const fact = (key: string): string => text(attributes[key]);
    const isVirtual = /virtual/i.test(fact('VIRTUAL')) && !/not/i.test(fact('VIRTUAL'));
    if (isVirtual || /closed|inactive/i.test(fact('SY_STATUS_TEXT'))) return [];
    const { x, y } = geometry ?? {};
    return [
      {
        name: fact('SCH_NAME'),
        district: fact('LEA_NAME'),
        level: fact('SCHOOL_LEVEL'),
        grades: [gradeOf(attributes['GSLO']), gradeOf(attributes['GSHI'])].filter(Boolean).join('–'),
        enrollment: positive(attributes['TOTAL']),
        ratio: toTenth(positive(attributes['STUTERATIO'])),
        charter: /yes/i.test(fact('CHARTER_TEXT')),
        city: fact('LCITY'),
        ...(x && y && { dist: toTenth(_liMiles(lat, lon, y, x)) }),
      },
    ];
  });
  return schools.toSorted((a, b) => (a.dist ?? 99) - (b.dist ?? 99)).slice(0, mostSchools);
}

const pauseMs = 1200;
/** The map's mirrors, twice over. */
export async function _liOverpass(app: App, query: string): Promise<{ elements?: MapElement[] }> {
  const mirrors = LI_OVERPASS(app);
  let last = '';
  for (const mirror of [...mirrors, ...mirrors]) {
    try {
      return await _liJson(app, `${mirror}?data=${encodeURIComponent(query)}`);
    } catch (error) {
      last = reasonOf(error);
      await wait(pauseMs);
    }
  }
  throw new Error(`every Overpass mirror ${last || 'failed'}`);
}

const LI_RADIUS_M = 4828;
/** By category: the tag and its values, in the order in which a place is tried. */
const LI_NEARBY: Readonly<Record<NearbyKind, readonly [tag: string, values: string]>> = {
  grocery: ['shop', 'supermarket|grocery|greengrocer'],
  park: ['leisure', 'park|playground|nature_reserve|dog_park'],
  cafe: ['amenity', 'cafe|coffee_shop'],
  restaurant: ['amenity', 'restaurant|fast_food'],
  pharmacy: ['amenity', 'pharmacy'],
  clinic: ['amenity', 'clinic|doctors|hospital|dentist'],
  gym: ['leisure', 'fitness_centre|sports_centre'],
  transit: ['public_transport', 'stop_position|platform|station'],
};

export async function _liNearby(app: App, lat: number, lon: number): Promise<Nearby> {
  const around = `(around:${LI_RADIUS_M},${lat},${lon})`;
  const wanted = Object.values(LI_NEARBY).map(([tag, values]) => `nwr${around}["${tag}"~"^(${values})$"];`);
  const { elements = [] } = await _liOverpass(app, `[out:json][timeout:20];(${wanted.join('')});out center 400;`);
  const none = (): Record<NearbyKind, number> => Object.fromEntries(nearbyKinds.map((kind) => [kind, 0])) as Record<NearbyKind, number>;
  const found: Nearby = { radiusMi: 3, counts: none(), within1: none(), nearest: {} };
  for (const { tags = {}, center, ...own } of elements) {
    const kind = nearbyKinds.find((one) => LI_NEARBY[one][1].split('|').includes(tags[LI_NEARBY[one][0]] ?? ''));
    if (!kind) continue;
    found.counts[kind] += 1;
    const point = own.lat === undefined ? (center ?? {}) : own;
    if (point.lat === undefined || point.lon === undefined) continue;
    const dist = _liMiles(lat, lon, point.lat, point.lon);
    if (dist <= 1) found.within1[kind] += 1;
    if (dist < (found.nearest[kind]?.dist ?? Infinity)) found.nearest[kind] = { name: tags['name'] ?? '', dist };
  }
  for (const nearest of Object.values(found.nearest)) nearest.dist = toTenth(nearest.dist);
  return found;
}

const bands: readonly [upTo: number, band: string][] = [
  [50, 'Good'],
  [100, 'Moderate'],
  [150, 'Unhealthy for sensitive groups'],
  [200, 'Unhealthy'],
  [300, 'Very unhealthy'],
  [Infinity, 'Hazardous'],
];
export async function _liAir(app: App, lat: number, lon: number): Promise<Air> {
  const asked = new URLSearchParams({ latitude: `${lat}`, longitude: `${lon}`, current: 'us_aqi,pm2_5,ozone', timezone: 'auto' });
  const { current = {} } = await _liJson<{ current?: Fields }>(app, `${address(app.loadConfig(), 'airQualityUrl')}/air-quality?${asked}`);
  const { us_aqi: given, pm2_5, ozone, time } = current as { us_aqi?: unknown; pm2_5?: unknown; ozone?: unknown; time?: unknown };
  const aqi = text(given) && Number.isFinite(Number(given)) ? Number(given) : undefined;
  const [pm25, o3] = [Number(pm2_5), Number(ozone)];
  return {
    ...(aqi !== undefined && { aqi }),
    band: aqi === undefined ? '' : bands.find(([upTo]) => aqi <= upTo)![1],
    ...(pm25 && { pm25 }),
    ...(o3 && { ozone: o3 }),
    at: text(time),
  };
}

interface Agency {
  ori?: string;
  agency_name?: string;
  agency_type_name?: string;
  latitude?: number;
  longitude?: number;
}
interface CrimeAnswer {
  offenses?: { rates?: { [series: string]: { [month: string]: number | null } } };
}
const farthestMi = 25;

/** The figures of the police nearest to the home, with the user's own key. */
export async function _liCrime(app: App, { lat, lon, state }: HomePoint): Promise<Crime> {
  const config = app.loadConfig();
  const key = config.fbiCrimeKey?.trim();
  if (!key) return { none: 'The FBI’s figures need a key of your own, which is free. Paste it below.' };
  if (!state) return { none: 'The Census does not say in which state this home stands.' };
  const ask = <Data>(path: string, more: object = {}): Promise<Data> =>
    _liJson(app, `${address(config, 'fbiCrimeUrl')}/${path}?${new URLSearchParams({ ...more, API_KEY: key })}`);
  const counties = await ask<{ [county: string]: Agency[] }>(`agency/byStateAbbr/${encodeURIComponent(state)}`).catch((error: unknown) => {
    if (/^(?:said 40[13]|was busy \(40[13])/.test(reasonOf(error))) return undefined;
    throw error;
  });
  // As a failure it would leave no place to type another one.
  if (!counties) return { none: 'The FBI’s service did not accept your key. Paste it once more below.' };
  const near = Object.values(counties)
    .flat()
    .flatMap((agency) => {
      const { ori, latitude, longitude, agency_type_name = '' } = agency;
      if (!ori || !latitude || !longitude || !/city|county/i.test(agency_type_name)) return [];
      return [{ ...agency, ori, dist: _liMiles(lat, lon, latitude, longitude) }];
    })
    .toSorted((a, b) => a.dist - b.dist)[0];
  if (!near || near.dist > farthestMi) return { none: 'No police near this home reports to the FBI.' };

  // The figures of a year are complete in the autumn after it.
  const now = new Date(app.now());
  const year = String(now.getUTCFullYear() - (now.getUTCMonth() >= 9 ? 1 : 2));
  const span = { from: `01-${year}`, to: `12-${year}` };
  const rate = async (offense: string): Promise<[own?: number, us?: number]> => {
    const { offenses } = await ask<CrimeAnswer>(`summarized/agency/${near.ori}/${offense}`, span);
    const inYear = (whose: string): number | undefined => {
      const named = Object.entries(offenses?.rates ?? {}).find(([series]) => series.startsWith(whose) && /offenses/i.test(series));
      return named && Math.round(Object.values(named[1]).reduce<number>((all, month) => all + (Number(month) || 0), 0));
    };
    return [near.agency_name ? inYear(near.agency_name) : undefined, inYear('United States')];
  };
  const [[violent, usViolent], [property, usProperty]] = [await rate('violent-crime'), await rate('property-crime')];
  if (violent === undefined && property === undefined) return { none: `${near.agency_name} has reported nothing for ${year}.` };
  return {
    agency: text(near.agency_name),
    year,
    ...(violent !== undefined && { violent }),
    ...(property !== undefined && { property }),
    ...(usViolent !== undefined && { usViolent }),
    ...(usProperty !== undefined && { usProperty }),
  };
}
