import { startStandIn, type StandIn } from './stand-in.ts';

/** The public services that tell of a town: the map, its search, the encyclopedia with its pictures, and the weather archive. */
export interface Places extends StandIn {
  config: Record<'nominatimUrl' | 'overpassUrl' | 'wikipediaUrl' | 'wikimediaUrl' | 'weatherArchiveUrl', string>;
  /** What the map answers; a text stands for the page of a busy server. */
  map: object | string;
  /** The bytes of every picture. */
  picture: Buffer;
}

const point = { lat: 46.19, lon: -123.83 };
const element = (name: string, tags: object, lat: number = point.lat): object => ({ lat, lon: point.lon, tags: { name, ...tags } });
const usualMap = {
  elements: [
    element('Shively Park', { leisure: 'park' }, 46.2),
    element('SHIVELY PARK', { leisure: 'park' }, 46.3),
    element('Tapiola Park', { leisure: 'park' }),
    element('Column Road Foods', { shop: 'supermarket' }),
    { center: point, tags: { highway: 'trunk', ref: 'US 30;US 101' } },
    { tags: { amenity: 'library' } },
  ],
};

function file(title: string, url: string, more: object = {}): object {
  const extmetadata = {
    Artist: { value: '<a href="//x">Vi Oak</a><span style="display: none;">Vi Oak</span>' },
    LicenseShortName: { value: 'CC BY-SA 4.0' },
    ImageDescription: { value: `<b>${title}</b> from the river` },
  };
  const scaled = `${url}/thumb/1280px-${title.replace('File:', '')}`;
  const own = {
    url: `${url}/full/${title}`,
    thumburl: scaled,
    width: 3000,
    height: 2000,
    mime: 'image/jpeg',
    descriptionurl: `${url}/about/${title}`,
  };
  return { title, imageinfo: [{ ...own, extmetadata, ...more }] };
}

export async function startPlaces(): Promise<Places> {
  const standIn: StandIn = await startStandIn([
    [
      /^GET \/search$/,
      ({ query }) => {
        if (query.get('postalcode') === '00000') return { json: [] };
        const address = { town: 'Astoria', county: 'Clatsop County' };
        return { json: [{ lat: `${point.lat}`, lon: `${point.lon}`, display_name: 'Astoria, Clatsop County, Oregon', address }] };
      },
    ],
    [/^GET \/map$/, () => (typeof places.map === 'string' ? { status: 429, bytes: Buffer.from(places.map) } : { json: places.map })],
    [
      /^GET \/api\/rest_v1\/page\/summary\/(.*)$/,
      (_, title) => {
        if (/Uppertown/.test(title)) return { json: { type: 'disambiguation', extract: 'Several places' } };
        return { json: { type: 'standard', title: 'Astoria, Oregon', extract: 'Astoria is a port city on the Columbia River.' } };
      },
    ],
    [
      /^GET \/w\/api\.php$/,
      ({ query }) => {
        if (query.get('list') === 'geosearch' && query.get('gsnamespace') === '6')
          return { json: { query: { geosearch: [{ title: 'File:Column.jpg' }] } } };
        if (query.get('list') === 'geosearch') {
          const titles = ['Astoria, Oregon', 'Astoria Column', 'KAST (AM)', 'KMUN-FM', 'Astoria School District', 'Flavel House'];
          return { json: { query: { geosearch: titles.map((title, at) => ({ title, dist: at * 1609.34 })) } } };
        }
        if (query.get('prop') === 'images')
          return {
            json: {
              query: {
                pages: {
                  1: { images: ['Pier.jpg', 'Locator map.png', 'Small.jpg', 'Poster.jpg'].map((name) => ({ title: `File:${name}` })) },
                },
              },
            },
          };
        const asked = (query.get('titles') ?? '').split('|');
        const odd: { [title: string]: object } = { 'File:Small.jpg': { width: 699 } };
        return { json: { query: { pages: Object.fromEntries(asked.map((title, at) => [at, file(title, standIn.url, odd[title])])) } } };
      },
    ],
    [/^GET \/thumb\//, () => ({ bytes: places.picture })],
    [
      /^GET \/archive$/,
      () => {
        const time = ['2025-01-10', '2025-01-11', '2025-07-10', '2025-07-11'];
        const daily = {
          time,
          temperature_2m_max: [45, 47, 70, 92],
          temperature_2m_min: [32, null, 52, 56],
          precipitation_sum: [0.4, 0.1, 0, null],
        };
        return { json: { daily } };
      },
    ],
  ]);
  const { url } = standIn;
  const places: Places = Object.assign(standIn, {
    config: { nominatimUrl: url, overpassUrl: `${url}/map`, wikipediaUrl: url, wikimediaUrl: url, weatherArchiveUrl: url },
    map: usualMap,
    picture: Buffer.alloc(9000, 1),
  });
  return places;
}
