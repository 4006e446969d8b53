// Finding the roll of a county that the app doesn't know. A title is no evidence, so each layer is read before it is offered.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { _bzNum } from '#packs/homes/shared/zone-content.ts';
import { fullMoney } from '#book/records/shared/short-money.ts';
import type { Candidate, County, LayerField, Probe, RankedLayer, RoleMap, SampleRow } from '../../shared/county.ts';
import {
  _ctyArcgis,
  _ctyDateWin,
  _ctyRest,
  _ctyServiceLayers,
  _ctyTextDates,
  askJson,
  bare,
  countRows,
  roleFields,
  type RestAnswer,
} from './layer.ts';
import { oneLine, ownerLabel } from './owner-names.ts';
import { _ctyAutoMap, _ctyCan, canFilterHomes, CTY_ROLE_NEEDED, CTY_ROLES, fieldOf } from './roles.ts';
import { _ctyMapRow, dayOf } from './rows.ts';

const dayMs = 86_400_000;
const searching = 'Looking for a county’s public property records';
/** So many services are read for one search, and so many layers of one server. */
const mostServices = 12;
const mostLayers = 150;
const atOnce = 4;

interface Found {
  title: string;
  owner: string;
  url: string;
}

/** Does the same with each of a few items, some at a time; what fails gives nothing. */
async function eachOf<Item, Result>(items: readonly Item[], work: (item: Item) => Promise<Result | undefined>): Promise<Result[]> {
  const results: (Result | undefined)[] = [];
  const rest = [...items.entries()];
  const worker = async (): Promise<void> => {
    for (let next = rest.shift(); next; next = rest.shift()) results[next[0]] = await work(next[1]).catch(() => undefined);
  };
  await Promise.all(Array.from({ length: atOnce }, worker));
  return results.filter((result) => result !== undefined);
}

/** Without what the directories take for a part of their query: "Linn County, OR" asks for no alternative. */
const plain = (term: string): string => oneLine(term.replace(/[",()]|\b(?:AND|OR|NOT)\b/g, ' '));

/** The public directory of map layers, asked by its best matches and by views: a small county's roll has few of these. */
export async function _ctySearchOnce(app: App, shape: string, term: string): Promise<Found[]> {
  const ask = async (more: object): Promise<Found[]> => {
    const query = new URLSearchParams({ q: shape.replace('#T#', () => plain(term)), f: 'json', num: '25', ...more });
    const url = `${address(app.loadConfig(), 'arcgisSearchUrl')}?${query}`;
    const { body } = await askJson<{ results?: Partial<Found>[] }>(app, url, 25_000, searching);
    return (Array.isArray(body.results) ? body.results : []).map(({ title, owner, url: at }) => ({
      title: oneLine(title),
      owner: oneLine(owner),
      url: oneLine(at),
    }));
  };
  const answers = await Promise.allSettled([ask({}), ask({ sortField: 'numViews', sortOrder: 'desc' })]);
  return answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []));
}

export async function _ctyHubSearch(app: App, term: string): Promise<Found[]> {
  try {
    const query = new URLSearchParams({ q: `${plain(term)} parcels`, 'filter[type]': 'Feature Service', 'page[size]': '20' });
    const url = `${address(app.loadConfig(), 'arcgisHubUrl')}/datasets?${query}`;
    const { body } = await askJson<{ data?: { attributes?: { name?: string; owner?: string; url?: string } }[] }>(
      app,
      url,
      25_000,
      searching,
    );
    return (body.data ?? [])
      .map(({ attributes = {} }) => ({ title: oneLine(attributes.name), owner: oneLine(attributes.owner), url: oneLine(attributes.url) }))
      .filter(({ url: at }) => at);
  } catch {
    return [];
  }
}

export function _ctySearchScore({ title, owner }: { title?: string; owner?: string }, q: string): number {
  const who = (owner ?? '').toLowerCase();
  const text = `${title ?? ''} ${owner ?? ''}`.toLowerCase();
  const words = q
    .toLowerCase()
    .split(/[^a-z]+/)
    .filter((word) => word.length > 2);
  return (
    words.filter((word) => text.includes(word)).length * 2 +
    (text.includes('parcel') ? 6 : 0) +
    (/assessor|property|tax|cama|cadastral/.test(text) ? 3 : 0) +
    (/county|gov|gis/.test(who) ? 3 : 0) -
    (/fire|flood|zoning|school|district|park|election|well|study|survey|trail|bus/.test(text) ? 5 : 0)
  );
}

/** A layer with the map that fits it: the one given, or the one that its fields suggest. */
async function readLayer(app: App, url: string, given?: RoleMap): Promise<Omit<Probe, 'roles' | 'sample'>> {
  const { name = '', fields } = await _ctyRest(app, url);
  const known: LayerField[] = (fields ?? []).filter((field) => field.name);
  const guess = given ?? _ctyAutoMap(known).map;
  const dateText = fieldOf(guess, 'owner') ? await _ctyTextDates(app, url, known, guess) : {};
  const map = given ?? _ctyAutoMap(known, dateText).map;
  return {
    url: bare(url),
    name: oneLine(name),
    map,
    fields: known.map((field) => ({ name: field.name, type: field.type })),
    missing: CTY_ROLE_NEEDED.filter((role) => !fieldOf(map, role)),
    dateText,
    can: _ctyCan(map),
    canFilterHomes: canFilterHomes(map),
  };
}

const unnamed: Omit<County, 'url' | 'map' | 'dateText'> = {
  id: '',
  name: '',
  state: '',
  covers: '',
  note: '',
  kind: 'arcgis',
  nameOrder: 'last-first',
};
const asCounty = ({ url, map, dateText }: Pick<Probe, 'url' | 'map' | 'dateText'>): County => ({ ...unnamed, url, map, dateText });

/** Three real rows, the latest deeds, as the map reads them. */
async function sampleOf(app: App, probe: Omit<Probe, 'roles' | 'sample'>): Promise<SampleRow[]> {
  const fields = roleFields(probe.map);
  if (!fields.length) return [];
  const county = asCounty(probe);
  const [owner, deed] = [fieldOf(probe.map, 'owner'), fieldOf(probe.map, 'deedDate')];
  const isDeeded = deed && _ctyDateWin(county, deed, Date.UTC(1900, 0), app.now() + dayMs);
  const { features = [] } = await _ctyArcgis(app, probe.url, {
    where: [owner && `${owner} IS NOT NULL`, isDeeded].filter(Boolean).join(' AND ') || '1=1',
    outFields: fields.join(','),
    returnGeometry: 'false',
    resultRecordCount: '3',
    ...(deed && { orderByFields: `${deed} DESC` }),
    f: 'json',
  });
  return features.slice(0, 3).map(({ attributes = {} }) => {
    const row = _ctyMapRow(county, attributes);
    const price = _bzNum(row.salePrice);
    return {
      owner: row.owner,
      name: ownerLabel(county, row.owner),
      mail: row.mail,
      address: row.fullAddress,
      city: row.city,
      zip: row.zip,
      deed: dayOf(row.deedMs),
      price: price ? fullMoney(price) : '',
    };
  });
}

/** An address is not wrong because there is no network. */
async function needAnswer(app: App, url: string): Promise<void> {
  const trouble = await _ctyRest(app, url).then(() => '', reasonOf);
  if (/could not be reached|in time/.test(trouble)) throw new Refusal(`That map server could not be read: ${trouble}`);
}

/** Reads a layer through a map, and shows what comes of it. */
export async function probeLayer(app: App, typed: string, map?: RoleMap): Promise<Probe> {
  const url = bare(typed.replace(/\?.*$/, '').replace(/\/query\/?$/i, ''));
  const [layer] = /\/\d+$/.test(url) ? [''] : await _ctyServiceLayers(app, url);
  if (layer === undefined) await needAnswer(app, url);
  if (layer === undefined) throw new Refusal('There is no map layer at that address. Copy the address of one layer; it ends in a number.');
  const probe = await readLayer(app, layer ? `${url}/${layer}` : url, map);
  if (!probe.fields.length) throw new Refusal('That address answers, but it is no layer with rows to read.');
  const roles = CTY_ROLES.map(({ role, label }) => ({ role, label, needed: CTY_ROLE_NEEDED.includes(role) }));
  return { ...probe, roles, sample: await sampleOf(app, probe) };
}

/** The county in which an address lies; empty for what is no address. */
async function countyAt(app: App, line: string): Promise<string> {
  if (!/^\d+\s+\S+/.test(line.trim())) return '';
  const asked = { benchmark: 'Public_AR_Current', vintage: 'Current_Current', layers: 'Counties', format: 'json' };
  const query = new URLSearchParams({ address: line.slice(0, 300), ...asked });
  const url = `${address(app.loadConfig(), 'censusGeocoderUrl')}/geographies/onelineaddress?${query}`;
  type Places = { result?: { addressMatches?: { geographies?: { Counties?: { NAME?: string }[] } }[] } };
  const { body } = await askJson<Places>(app, url, 30_000, 'Finding the county of an address');
  return oneLine(body.result?.addressMatches?.[0]?.geographies?.Counties?.[0]?.NAME);
}

const shapes = [
  '#T# parcels AND type:"Feature Service"',
  '#T# (assessor OR taxlots OR cadastral OR "property") AND type:("Feature Service" OR "Map Service")',
];

export async function searchCounties(app: App, q: string): Promise<{ candidates: Candidate[]; note: string; probed: number }> {
  const term = (await countyAt(app, q).catch(() => '')) || q;
  const found = (await Promise.all([...shapes.map((shape) => _ctySearchOnce(app, shape, term)), _ctyHubSearch(app, term)])).flat();
  const byUrl = new Map(found.filter(({ url }) => /^https?:\/\//i.test(url)).map((item) => [bare(item.url).toLowerCase(), item]));
  const likely = [...byUrl.values()]
    .map((item) => ({ item, score: _ctySearchScore(item, term) }))
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score)
    .slice(0, mostServices);
  let probed = 0;
  const read = await eachOf(likely, async ({ item }): Promise<Candidate[]> => {
    const service = bare(item.url);
    const urls = /\/\d+$/.test(service) ? [service] : (await _ctyServiceLayers(app, service)).map((id) => `${service}/${id}`);
    const kept: Candidate[] = [];
    for (const url of urls) {
      probed += 1;
      const layer = await readLayer(app, url).catch(() => undefined);
      if (!layer?.can.owner || !layer.can.sold) continue;
      const dates = layer.fields.filter(({ name, type }) => type === 'esriFieldTypeDate' || Object.hasOwn(layer.dateText, name));
      const counts = await eachOf(dates.slice(0, 6), async ({ name }) => ({
        name,
        last30: await countRows(app, layer, _ctyDateWin(layer, name, app.now() - 30 * dayMs, app.now())),
      }));
      kept.push({ title: item.title, name: layer.name, owner: item.owner, url: layer.url, dates: counts });
    }
    return kept;
  });
  const candidates = [...new Map(read.flat().map((one) => [one.url.toLowerCase(), one])).values()];
  const note = candidates.length
    ? ''
    : found.length
      ? `Nothing found for ${term} names the owners and says when a home changed hands.`
      : `The public directories of maps have nothing for ${term}, or could not be reached. If you know the address of the county’s map server, enter that.`;
  return { candidates, note, probed };
}

export function _ctyLayerScore(can: Probe['can'], map: RoleMap, fieldCount: number): number {
  const has = (role: keyof RoleMap): boolean => fieldOf(map, role) !== '';
  return (
    (can.owner ? 10 : 0) +
    (can.sold ? 10 : 0) +
    (has('address') ? 3 : 0) +
    (has('zip') ? 2 : 0) +
    (has('city') ? 1 : 0) +
    (has('salePrice') ? 2 : 0) +
    (has('yearBuilt') && has('sqft') ? 2 : 0) +
    (fieldCount >= 10 ? 1 : 0)
  );
}

/** Walks a map server folder by folder, and ranks its layers by what is really on them. */
export async function crawlServer(app: App, typed: string): Promise<{ layers: RankedLayer[]; read: number }> {
  const [root = ''] = /^.*?\/rest\/services/i.exec(typed.trim()) ?? [bare(typed.replace(/\?.*$/, ''))];
  const top = await _ctyRest(app, root).catch((error: unknown) => {
    throw new Refusal(`That map server could not be read: ${reasonOf(error)}`);
  });
  const inFolders = await eachOf(
    top.folders ?? [],
    async (folder) => (await _ctyRest(app, `${root}/${encodeURIComponent(folder)}`)).services ?? [],
  );
  const services = [...(top.services ?? []), ...inFolders.flat()].filter(({ type = '' }) => /^(?:Map|Feature)Server$/.test(type));
  const described = await eachOf(services, async ({ name = '', type = '' }): Promise<{ url: string; title: string }[]> => {
    const url = `${root}/${name.split('/').map(encodeURIComponent).join('/')}/${type}`;
    const answer: RestAnswer = await _ctyRest(app, url);
    return (answer.layers ?? []).flatMap(({ id, subLayerIds }) =>
      id === undefined || subLayerIds?.length ? [] : [{ url: `${url}/${id}`, title: name }],
    );
  });
  const layers = described.flat().slice(0, mostLayers);
  const ranked = await eachOf(layers, async ({ url, title }): Promise<RankedLayer | undefined> => {
    const layer = await readLayer(app, url);
    if (!layer.can.owner) return undefined;
    const { can, map, fields, name } = layer;
    return { title, name, url: layer.url, can, score: _ctyLayerScore(can, map, fields.length) };
  });
  return { layers: ranked.toSorted((a, b) => b.score - a.score).slice(0, 20), read: layers.length };
}
