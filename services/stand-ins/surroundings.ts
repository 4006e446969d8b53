import type { Config } from '#core/shared/config.ts';
import { startStandIn, type StandIn } from './stand-in.ts';

export type SurroundingService = 'geocoder' | 'schools' | 'map' | 'air' | 'crime';
/** The public services that tell of a home's surroundings, with fixed answers around one point. */
export interface SurroundingServices extends StandIn {
  /** The settings of an install that asks these. */
  config: Config;
  /** Those that answer as busy services do, with a page. */
  down: Set<SurroundingService>;
  crimeKey: string;
}

const point = { x: -123.83, y: 46.19 };
const geographies = {
  'Census Tracts': [{ GEOID: '41007950100', NAME: 'Census Tract 9501' }],
  Counties: [{ GEOID: '41007', NAME: 'Clatsop County' }],
  'Incorporated Places': [{ NAME: 'Astoria city' }],
  States: [{ GEOID: '41', STUSAB: 'OR' }],
};
const school = (SCH_NAME: string, north: number, more: object = {}): object => ({
  attributes: {
    SCH_NAME,
    LEA_NAME: 'Astoria SD',
    GSLO: 'PK',
    GSHI: '05',
    TOTAL: 410,
    STUTERATIO: 17.26,
    SY_STATUS_TEXT: 'Open',
    VIRTUAL: 'Not virtual',
    ...more,
  },
  geometry: { x: point.x, y: point.y + north },
});
const place = (tags: object, north: number): object => ({ center: { lat: point.y + north, lon: point.x }, tags });
const months = (rate: number): object =>
  Object.fromEntries(Array.from({ length: 12 }, (_, at) => [`${String(at + 1).padStart(2, '0')}-2024`, rate]));

export async function startSurroundings(): Promise<SurroundingServices> {
  const busy = { status: 503, bytes: Buffer.from('<html><body>Busy</body></html>') };
  const answer = (service: SurroundingService, json: object) => () => (services.down.has(service) ? busy : { json });
  const standIn = await startStandIn([
    [/^GET \/geocoder\/geographies\/coordinates$/, answer('geocoder', { result: { geographies } })],
    [
      /^GET \/geocoder\/geographies\/address$/,
      ({ query }) => {
        if (!query.get('zip') && !(query.get('city') && query.get('state')))
          return services.down.has('geocoder')
            ? busy
            : { status: 400, json: { errors: ['City and state or zip must be given'], status: '400' } };
        const isUnknown = /nowhere|\bapt\b|,/i.test(query.get('street') ?? '');
        return answer('geocoder', { result: { addressMatches: isUnknown ? [] : [{ coordinates: point, geographies }] } })();
      },
    ],
    [
      /^GET \/schools\/query$/,
      answer('schools', {
        features: [
          school('Lewis and Clark Elementary', 0.02),
          school('Astor Elementary', 0.01),
          school('Old Elementary', 0.001, { SY_STATUS_TEXT: 'Closed' }),
          school('Online Academy', 0.001, { VIRTUAL: 'Exclusively virtual' }),
        ],
      }),
    ],
    [
      /^GET \/map$/,
      answer('map', {
        elements: [
          place({ shop: 'supermarket', name: 'Safeway' }, 0.005),
          place({ shop: 'supermarket', name: 'Column Foods' }, 0.03),
          place({ amenity: 'cafe', name: 'Coffee Girl' }, 0.0037),
          place({ amenity: 'cafe', name: 'Street 14' }, 0.0041),
          place({ leisure: 'park' }, 0.004),
          place({ amenity: 'library' }, 0.001),
        ],
      }),
    ],
    [/^GET \/air\/air-quality$/, answer('air', { current: { us_aqi: 151, pm2_5: 55.5, ozone: 0, time: '2026-02-03T10:00' } })],
    [
      /^GET \/crime\/agency\/byStateAbbr\/OR$/,
      ({ query }) => {
        if (query.get('API_KEY') !== services.crimeKey) return { status: 403, json: { error: 'API_KEY_INVALID' } };
        const police = {
          ori: 'OR0040100',
          agency_name: 'Astoria Police Department',
          agency_type_name: 'City',
          latitude: 46.18,
          longitude: -123.8,
        };
        return answer('crime', { CLATSOP: [police, { ...police, ori: 'OR0000000', agency_name: 'Far Away', latitude: 44 }] })();
      },
    ],
    [
      /^GET \/crime\/summarized\/agency\/OR0040100\/(violent|property)-crime$/,
      (_, kind) => {
        const rate = kind === 'violent' ? 20 : 150;
        const rates = {
          'Astoria Police Department Offenses': months(rate),
          'Astoria Police Department Clearances': months(1),
          'United States Offenses': months(rate + 10),
        };
        return answer('crime', { offenses: { rates } })();
      },
    ],
  ]);
  const { url } = standIn;
  const services: SurroundingServices = Object.assign(standIn, {
    down: new Set<SurroundingService>(),
    crimeKey: 'fbi-key',
    config: {
      censusGeocoderUrl: `${url}/geocoder`,
      schoolsUrl: `${url}/schools`,
      overpassUrl: `${url}/map`,
      airQualityUrl: `${url}/air`,
      fbiCrimeUrl: `${url}/crime`,
    },
  });
  return services;
}
