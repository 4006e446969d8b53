// What is asked of a county's map server. Its address came from a search or was typed, so only public ones are reached.
import type { App } from '#core/server/app.ts';
import { bodyUpTo } from '#core/server/outbound/body-up-to.ts';
import { _zvUA } from '#core/server/version.ts';
import type { County, CountyRole, LayerField, RoleMap } from '../../shared/county.ts';
import { _ctyFieldList, fieldOf } from './roles.ts';

export const CTY_PULL_UA: string = _zvUA();
export const purpose = 'Reading public property records of a county';
const mostBytes = 32 * 1024 * 1024;
/** So few rows that reading an answer holds the server for a moment only. */
const rowsAtOnce = 500;

export type Attributes = { readonly [field: string]: unknown };
interface LayerAnswer {
  features?: { attributes?: Attributes }[];
  count?: number;
  exceededTransferLimit?: boolean;
}
export interface RestAnswer {
  name?: string;
  fields?: LayerField[] | null;
  layers?: { id?: number; name?: string; subLayerIds?: number[] | null }[];
  folders?: string[];
  services?: { name?: string; type?: string }[];
}

export const bare = (url: string): string => url.trim().replace(/\/+$/, '');

/** A network's own words, such as `getaddrinfo ENOTFOUND`, tell a user nothing. */
function inSentence(error: unknown, url: string): unknown {
  const { name, code, cause } = Object(error) as { name?: string; code?: unknown; cause?: { code?: unknown } };
  const { host } = new URL(url);
  if (name === 'TimeoutError') return new Error(`${host} did not answer in time.`, { cause: error });
  const isOfNetwork = [code, cause?.code].some((one) => typeof one === 'string' && /^(?:E[A-Z_]+|UND_ERR_\w+)$/.test(one));
  return isOfNetwork ? new Error(`${host} could not be reached.`, { cause: error }) : error;
}

export async function askJson<Answer>(
  app: App,
  url: string,
  patienceMs: number,
  what: string = purpose,
): Promise<{ status: number; body: Answer }> {
  const headers = { 'user-agent': CTY_PULL_UA, accept: 'application/json' };
  const reply = await app.fetch(what, url, { outside: true, headers, signal: AbortSignal.timeout(patienceMs) }).catch((error: unknown) => {
    throw inSentence(error, url);
  });
  const text = (await bodyUpTo(reply, mostBytes)).toString();
  let body: unknown;
  try {
    body = JSON.parse(text);
  } catch {
    body = undefined;
  }
  return { status: reply.status, body: Object(body) as Answer };
}

/** These servers tell their errors inside an answer with status 200. */
function refusalIn(body: object): string | undefined {
  const { error } = body as { error?: { message?: string } | string };
  if (!error) return undefined;
  return (typeof error === 'string' ? error : error.message) || '';
}
const isFine = (status: number): boolean => status >= 200 && status < 300;

/** One query to a layer. */
export async function _ctyArcgis(app: App, base: string, params: { readonly [name: string]: string }): Promise<LayerAnswer> {
  const { status, body } = await askJson<LayerAnswer>(app, `${bare(base)}/query?${new URLSearchParams(params)}`, 60_000);
  if (!isFine(status)) throw new Error(`HTTP ${status} from the county`);
  const refused = refusalIn(body);
  if (refused !== undefined) throw new Error(refused || 'the county refused that query');
  return body;
}

/** A folder, a service or a layer as the server describes it. */
export async function _ctyRest(app: App, base: string): Promise<RestAnswer> {
  const { status, body } = await askJson<RestAnswer>(app, `${bare(base)}?f=pjson`, 25_000);
  if (!isFine(status)) throw new Error(`HTTP ${status}`);
  const refused = refusalIn(body);
  if (refused !== undefined) throw new Error(refused || 'refused');
  return body;
}

/** The layers of a service that may be the roll, at most four. */
export async function _ctyServiceLayers(app: App, base: string): Promise<string[]> {
  try {
    const { body } = await askJson<RestAnswer>(app, `${bare(base)}?f=pjson`, 25_000);
    const layers = (Array.isArray(body.layers) ? body.layers : []).filter(({ id }) => id !== undefined);
    const likely = layers.filter(({ name = '' }) => /parcel|propert|assessor|cadastr|tax ?lot/i.test(name));
    return (likely.length ? likely : layers).slice(0, 4).map(({ id }) => String(id));
  } catch {
    return [];
  }
}

/** Those of a layer's text fields that hold dates as eight digits. */
export async function _ctyTextDates(app: App, url: string, fields: readonly LayerField[], map: RoleMap): Promise<County['dateText']> {
  const mapped = new Set([..._ctyFieldList(map.deedDate), ..._ctyFieldList(map.saleDate)]);
  const candidates = fields
    .filter(({ name, type }) => type === 'esriFieldTypeString' && (mapped.has(name) || /DATE|_DT$|DTS?$|^DT_/i.test(name)))
    .slice(0, 6);
  const found: County['dateText'] = {};
  for (const { name } of candidates)
    try {
      const { features = [] } = await _ctyArcgis(app, url, {
        where: `${name} IS NOT NULL AND ${name} <> ''`,
        outFields: name,
        orderByFields: `${name} DESC`,
        returnGeometry: 'false',
        resultRecordCount: '3',
        f: 'json',
      });
      const values = features.map(({ attributes }) => String(attributes?.[name] ?? '').trim()).filter(Boolean);
      if (values.length && values.every((value) => /^(?:19|20)\d{6}$/.test(value))) found[name] = 'yyyymmdd';
    } catch {
      // The other fields are asked all the same.
    }
  return found;
}

/** As layers write a moment. */
const _ctyStamp = (ms: number): string => new Date(ms).toISOString().slice(0, 19).replace('T', ' ');

/** What selects the rows whose date lies between two moments, both included. */
export function _ctyDateWin({ dateText }: Pick<County, 'dateText'>, field: string, fromMs: number, toMs: number): string {
  const [from, to] = [_ctyStamp(fromMs), _ctyStamp(toMs)];
  const day = (stamp: string): string => `'${stamp.slice(0, 10).replaceAll('-', '')}'`;
  return Object.hasOwn(dateText, field)
    ? `${field} >= ${day(from)} AND ${field} <= ${day(to)}`
    : `${field} >= timestamp '${from}' AND ${field} <= timestamp '${to}'`;
}

/** How many rows a clause selects; fails as a query does. */
export async function countRows(app: App, { url }: Pick<County, 'url'>, where: string): Promise<number> {
  const { count } = await _ctyArcgis(app, url, { where, returnCountOnly: 'true', returnGeometry: 'false', f: 'json' });
  return Number(count) || 0;
}

/** Every field that plays a role. */
export const roleFields = (map: RoleMap): string[] => [
  ...new Set((Object.keys(map) as CountyRole[]).flatMap((role) => _ctyFieldList(map[role]))),
];

export interface RowsAsked {
  where: string;
  fields: readonly string[];
  most: number;
  /** As `DEED_DATE DESC`; by parcel when absent, for pages need some order. */
  order?: string;
  /** Only what lies within so many feet of a point. */
  around?: { x: number; y: number; feet: number };
}

/** The rows that a clause selects, read page by page; `more` when the county has others beyond `most`. */
export async function readRows(
  app: App,
  { url, map }: Pick<County, 'url' | 'map'>,
  { where, fields, most, order, around }: RowsAsked,
): Promise<{ rows: Attributes[]; more: boolean }> {
  const rows: Attributes[] = [];
  const parcel = fieldOf(map, 'parcel') || fieldOf(map, 'owner');
  const params = {
    where,
    outFields: fields.join(','),
    returnGeometry: 'false',
    orderByFields: [order, parcel].filter(Boolean).join(','),
    ...(around && {
      geometry: JSON.stringify({ x: around.x, y: around.y, spatialReference: { wkid: 4326 } }),
      geometryType: 'esriGeometryPoint',
      inSR: '4326',
      spatialRel: 'esriSpatialRelIntersects',
      distance: String(around.feet),
      units: 'esriSRUnit_Foot',
    }),
    f: 'json',
  };
  for (;;) {
    const page = await _ctyArcgis(app, url, {
      ...params,
      resultRecordCount: String(Math.min(rowsAtOnce, most - rows.length)),
      ...(rows.length && { resultOffset: String(rows.length) }),
    });
    const found = (page.features ?? []).map(({ attributes = {} }) => attributes);
    rows.push(...found);
    if (!page.exceededTransferLimit || !found.length) return { rows, more: false };
    if (rows.length >= most) return { rows, more: true };
  }
}
