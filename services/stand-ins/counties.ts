import Database from 'better-sqlite3';
import { startStandIn, type Given, type StandIn } from './stand-in.ts';

export type Attributes = { [field: string]: string | number | null };
export interface Parcel {
  attributes: Attributes;
  /** The middle of the lot, in degrees; absent for one without a shape. */
  at?: { x: number; y: number };
}
export interface MapLayer {
  /** The service within the server, as `Cadastral/Taxlots`. */
  service: string;
  name: string;
  fields: { [name: string]: 'esriFieldTypeString' | 'esriFieldTypeDate' | 'esriFieldTypeInteger' | 'esriFieldTypeDouble' };
  parcels: Parcel[];
}
export interface SearchItem {
  title: string;
  owner: string;
  /** The service; a whole address, or one on this server. */
  url: string;
  views?: number;
}

/**
 * The map server of a county, the two directories in which such servers are found, and the geocoder of the Census. A
 * layer answers whatever `where` and point it is asked: the clause is run as SQL over its rows.
 */
export interface Counties extends StandIn {
  layers: MapLayer[];
  items: SearchItem[];
  /** Rows that one answer holds at most. */
  mostRows: number;
  /** Answers in the place of a layer's query. */
  refuse?: ((where: string) => Given | undefined) | undefined;
  /** What to set so that the app asks here. */
  config: { arcgisSearchUrl: string; arcgisHubUrl: string; censusGeocoderUrl: string };
  layerUrl(layer: MapLayer): string;
}

/** Half of a lot's side, in degrees: some 15 m. */
const halfLot = 0.00014;
const metresADegree = 111_320;

const refused = (message: string): Given => ({ json: { error: { code: 400, message, details: [] } } });
const quoted = (name: string): string => `"${name.replaceAll('"', '')}"`;

/** The layer's rows in a database of their own, made when it is first asked. */
function tableOf({ fields, parcels }: MapLayer): Database.Database {
  const db = new Database(':memory:');
  db.function('timestamp_ms', (text) => Date.parse(`${String(text).replace(' ', 'T')}${String(text).includes(' ') ? 'Z' : ''}`));
  const names = Object.keys(fields);
  db.exec(`CREATE TABLE roll (${names.map(quoted).join(',')}, "_at" INTEGER)`);
  const insert = db.prepare(`INSERT INTO roll VALUES (${names.map(() => '?').join(',')}, ?)`);
  db.transaction(() => parcels.forEach(({ attributes }, at) => insert.run(...names.map((name) => attributes[name] ?? null), at)))();
  return db;
}

function isNear({ at }: Parcel, point: { x: number; y: number }, metres: number): boolean {
  if (!at) return false;
  const across = Math.max(0, Math.abs(at.x - point.x) - halfLot) * metresADegree * Math.cos((at.y * Math.PI) / 180);
  const along = Math.max(0, Math.abs(at.y - point.y) - halfLot) * metresADegree;
  return Math.hypot(across, along) <= metres;
}

function query(layer: MapLayer, table: Database.Database, asked: URLSearchParams, mostRows: number): Given {
  const where = (asked.get('where') || '1=1').replaceAll(/\btimestamp\s+('[^']*')/gi, 'timestamp_ms($1)');
  const wanted = asked.get('outFields') ?? '*';
  const names = wanted === '*' ? Object.keys(layer.fields) : wanted.split(',').map((name) => name.trim());
  if (names.some((name) => !Object.hasOwn(layer.fields, name))) return refused('Cannot perform query. Invalid query parameters.');
  const order = asked.get('orderByFields');
  try {
    const sorted =
      order &&
      order
        .split(',')
        .map((part) => part.trim().replace(/^\S+/, quoted))
        .join(',');
    let rows = table.prepare(`SELECT * FROM roll WHERE (${where}) ${sorted ? `ORDER BY ${sorted}` : ''}`).all() as Attributes[];
    if (asked.has('geometry')) {
      const point = JSON.parse(asked.get('geometry')!) as { x: number; y: number };
      const metres = Number(asked.get('distance') ?? 0) * (asked.get('units') === 'esriSRUnit_Foot' ? 0.3048 : 1);
      rows = rows.filter(({ _at }) => isNear(layer.parcels[Number(_at)]!, point, metres));
    }
    if (asked.get('returnCountOnly') === 'true') return { json: { count: rows.length } };
    const [first, most] = [Number(asked.get('resultOffset') ?? 0), Math.min(Number(asked.get('resultRecordCount') ?? mostRows), mostRows)];
    const page = rows.slice(first, first + most);
    return {
      json: {
        fields: names.map((name) => ({ name, type: layer.fields[name] })),
        features: page.map((row) => ({ attributes: Object.fromEntries(names.map((name) => [name, row[name] ?? null])) })),
        ...(rows.length > first + most && { exceededTransferLimit: true }),
      },
    };
  } catch {
    return refused('Cannot perform query. Invalid query parameters.');
  }
}

export async function startCounties(given: Partial<Pick<Counties, 'layers' | 'items' | 'mostRows'>> = {}): Promise<Counties> {
  const tables = new Map<MapLayer, Database.Database>();
  const rest = '/arcgis/rest/services';
  const inService = (path: string): MapLayer[] => counties.layers.filter(({ service }) => `${rest}/${service}/FeatureServer` === path);

  function directory(path: string): Given | undefined {
    const folder = path.slice(rest.length + 1);
    const inside = counties.layers.map(({ service }) => service).filter((service) => !folder || service.startsWith(`${folder}/`));
    if (folder && !inside.length) return undefined;
    const here = [...new Set(inside)].filter((service) => service.split('/').length === (folder ? 2 : 1));
    const folders = folder ? [] : [...new Set(inside.filter((service) => service.includes('/')).map((service) => service.split('/')[0]!))];
    return { json: { folders, services: here.map((name) => ({ name, type: 'FeatureServer' })) } };
  }
  const words = (text: string): string[] => text.toLowerCase().match(/[a-z]{3,}/g) ?? [];
  function found(term: string, byViews: boolean): SearchItem[] {
    const wanted = words(term.replaceAll(/\b(?:AND|OR|type|title|access|Feature|Map|Service|public|parcels?)\b/g, ' '));
    const fits = counties.items.filter(({ title, owner }) => wanted.some((word) => `${title} ${owner}`.toLowerCase().includes(word)));
    return byViews ? fits.toSorted((a, b) => (b.views ?? 0) - (a.views ?? 0)) : fits;
  }
  const whole = ({ title, owner, url }: SearchItem) => ({ title, owner, url: url.startsWith('/') ? counties.url + url : url });

  const standIn = await startStandIn([
    [
      /^GET \/search$/,
      ({ query: asked }) => ({
        json: {
          results: found(asked.get('q') ?? '', asked.has('sortField'))
            .slice(0, 25)
            .map(whole),
        },
      }),
    ],
    [
      /^GET \/hub\/datasets$/,
      ({ query: asked }) => ({
        json: {
          data: found(asked.get('q') ?? '', false)
            .map(whole)
            .map(({ title, ...more }) => ({ attributes: { name: title, ...more } })),
        },
      }),
    ],
    [
      /^GET \/geocoder\/locations\/onelineaddress$/,
      ({ query: asked }) => {
        const line = (asked.get('address') ?? '').toUpperCase().replaceAll(/[\s,]+/g, ' ');
        const lots = counties.layers.flatMap(({ parcels }) => parcels);
        const lot = lots.find(({ attributes, at }) => at && line.startsWith(`${String(attributes['SITUS_ADDR'] ?? '?')} `));
        // As by the numbers along a street: a point in front of the lot.
        const point = lot?.at && { x: lot.at.x, y: lot.at.y - halfLot - 0.00005 };
        return { json: { result: { addressMatches: point ? [{ coordinates: point, matchedAddress: line }] : [] } } };
      },
    ],
    [
      /^GET (\/arcgis\/rest\/services\/.+\/FeatureServer)\/\d+\/query$/,
      ({ path, query: asked }, service) => {
        const layer = inService(service)[Number(path.split('/').at(-2))];
        if (!layer) return undefined;
        const table = tables.get(layer) ?? tableOf(layer);
        tables.set(layer, table);
        return counties.refuse?.(asked.get('where') ?? '') ?? query(layer, table, asked, counties.mostRows);
      },
    ],
    [
      /^GET (\/arcgis\/rest\/services\/.+\/FeatureServer)\/\d+$/,
      ({ path }, service) => {
        const layer = inService(service)[Number(path.split('/').at(-1))];
        if (!layer) return undefined;
        const fields = Object.entries(layer.fields).map(([name, type]) => ({ name, type, alias: name }));
        return { json: { id: 0, name: layer.name, type: 'Feature Layer', fields, maxRecordCount: counties.mostRows } };
      },
    ],
    [
      /^GET (\/arcgis\/rest\/services\/.+\/FeatureServer)$/,
      (_, service) => {
        const layers = inService(service).map(({ name }, id) => ({ id, name }));
        return layers.length ? { json: { layers } } : undefined;
      },
    ],
    [/^GET (\/arcgis\/rest\/services(?:\/\w+)?)$/, (_, path) => directory(path)],
  ]);
  const counties: Counties = Object.assign(standIn, {
    layers: [clatsop()],
    items: [
      { title: 'Clatsop County Fire Districts', owner: 'clatsop_gis', url: `${rest}/Safety/Districts/FeatureServer`, views: 900 },
      { title: 'Clatsop Taxlots', owner: 'clatsop_gis', url: `${rest}/Land/Taxlots/FeatureServer`, views: 12 },
    ],
    mostRows: 200,
    config: {
      arcgisSearchUrl: `${standIn.url}/search`,
      arcgisHubUrl: `${standIn.url}/hub`,
      censusGeocoderUrl: `${standIn.url}/geocoder`,
    },
    layerUrl: (layer: MapLayer) =>
      `${standIn.url}${rest}/${layer.service}/FeatureServer/${inService(`${rest}/${layer.service}/FeatureServer`).indexOf(layer)}`,
    ...given,
  });
  return counties;
}

const day = 86_400_000;
const streets = ['JUNIPER LN', 'RIVER RD', 'ALDER ST', 'ORCHARD WAY', 'HARBOR VW', 'TIDEWATER DR'];
const surnames = ['OKAFOR', 'LINDQVIST', 'MCBRIDE', 'NAKAMURA', "O'DELL", 'HALVORSEN', 'REYES', 'DUBOIS'];
const givenNames = ['MARGIT', 'PETER A', 'ILSE', 'TOMAS', 'RUTH ANN', 'GEORGE'];

/**
 * A town of 300 homes, as its county writes them: surnames first, the post in numbered lines, the dates of sales as eight
 * digits. Every fifth owner lives elsewhere; one owner has four homes; the town hall is in there too.
 */
export function clatsop(now: number = Date.now()): MapLayer {
  const parcels = Array.from({ length: 300 }, (_, n): Parcel => {
    const street = `${100 + Math.floor(n / streets.length) * 4} ${streets[n % streets.length]}`;
    const at = { x: -123.83 + (n % streets.length) * 0.002, y: 46.18 + Math.floor(n / streets.length) * 0.0005 };
    // Three homes a month change hands; the latest deeds come first.
    const deed = now - Math.round((n * 10 + 3) * day);
    const sale = new Date(deed - 2 * day).toISOString().slice(0, 10).replaceAll('-', '');
    const [surname, first] = [surnames[n % surnames.length]!, givenNames[n % givenNames.length]!];
    const [isAway, isRich, isPublic] = [n % 5 === 0, n % 75 === 7, n === 42];
    const sqft = 1000 + (n % 20) * 80;
    const city = n % 3 === 2 ? 'GEARHART' : 'CEDAR BEND';
    const zip = city === 'GEARHART' ? '97138' : '97103';
    const post = isRich ? ['C/O TIDE HOLDINGS', '9 PIER SQ STE 4'] : [isAway ? `${n + 11} BAY AVE APT ${n % 9}` : street, ''];
    return {
      at,
      attributes: {
        TAXLOT: `8${String(n).padStart(5, '0')}`,
        OWNER_LINE: isPublic ? 'CITY OF CEDAR BEND' : isRich ? 'TIDE HOLDINGS LLC' : `${surname} ${first}${n % 4 ? '' : '/RUNE'}`,
        MAIL_ADDR_1: post[0]!,
        MAIL_ADDR_2: post[1]!,
        MAIL_CITY: isAway || isRich ? 'PORTLAND' : city,
        MAIL_STATE: 'OR',
        MAIL_ZIP: isAway || isRich ? '972091234' : zip,
        SITUS_ADDR: street,
        SITUS_CITY: city,
        SITUS_ZIP: zip,
        DEED_DATE: deed,
        DEED_NO: `2026-${n}`,
        SALE_DT: sale,
        SALE_PRICE: n % 6 === 5 ? 0 : sqft * 260,
        YEAR_BUILT: isPublic ? 0 : 1960 + (n % 60),
        LIVING_AREA: isPublic ? 0 : sqft,
        SUBDIVISION: n % 6 === 0 ? 'JUNIPER RIDGE' : '',
        LATITUDE: at.y,
        LONGITUDE: at.x,
      },
    };
  });
  const text = 'TAXLOT OWNER_LINE MAIL_ADDR_1 MAIL_ADDR_2 MAIL_CITY MAIL_STATE MAIL_ZIP SITUS_ADDR SITUS_CITY SITUS_ZIP DEED_NO SALE_DT';
  const number = 'SALE_PRICE YEAR_BUILT LIVING_AREA LATITUDE LONGITUDE';
  return {
    service: 'Land/Taxlots',
    name: 'Taxlots',
    fields: {
      ...fieldsOf('esriFieldTypeString', `${text} SUBDIVISION`),
      ...fieldsOf('esriFieldTypeDouble', number),
      DEED_DATE: 'esriFieldTypeDate',
    },
    parcels,
  };
}

export function fieldsOf(type: MapLayer['fields'][string], names: string): MapLayer['fields'] {
  return Object.fromEntries(names.split(' ').map((name) => [name, type]));
}
