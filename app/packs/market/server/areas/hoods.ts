// What a neighbourhood is like, by its county's roll and the Census.
import { createHash } from 'node:crypto';
import { service, type Service } from '#core/server/feature.ts';
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { text } from '#book/records/shared/first-text.ts';
import { _acsRead } from '#insight/maps/server/door.ts';
import type { Property } from '#packs/homes/shared/home-records.ts';
import { _bzNum } from '#packs/homes/shared/zone-content.ts';
import type { County } from '../../shared/county.ts';
import { fewestPrices, smallestPrice, type Hood, type Sale, type Scope } from '../../shared/neighbourhood.ts';
import { _ctyDateWin, countRows, readRows } from '../rolls/layer.ts';
import { _ctyTitle } from '../../shared/title-case.ts';
import { _ctyFieldList, fieldOf } from '../rolls/roles.ts';
import { _ctyMapRow, _ctyPrice, _ctySqlCity, _ctyStreet, _ctyZip, isHome, sqlTowns, zipIs, type CountyRow } from '../rolls/rows.ts';
import { countyOfHome } from '../rolls/sources.ts';

const dayMs = 86_400_000;
export const NBH_FRESH_MS: number = 7 * dayMs;
/** A subdivision with fewer homes is no neighbourhood. */
const NBH_MIN_HOOD = 25;
const mostKept = 60;
/** Figures of an area with more sales rest on the latest of them. */
const mostSales = 4000;
const shownSales = 8;

export function _nbhScopeOf(home: Partial<Property>, { map }: Pick<County, 'map'>): Scope | undefined {
  const [subdivision, zip, city] = [text(home.subdivision), _ctyZip(home.zip), text(home.city)];
  const scope = (kind: Scope['kind'], value: string): Scope => ({ kind, value, zip, city });
  if (subdivision && fieldOf(map, 'subdivision')) return scope('subdivision', subdivision);
  if (zip && fieldOf(map, 'zip')) return scope('zip', zip);
  return city && fieldOf(map, 'city') ? scope('town', city) : undefined;
}

/** What selects every home of a scope; empty where the county can't name it. */
export function _nbhWhere(
  { map, longZips }: Pick<County, 'map' | 'longZips'>,
  { kind, value, city }: Pick<Scope, 'kind' | 'value' | 'city'>,
): string {
  const is = (role: 'city' | 'subdivision', [name, ...others]: readonly string[]): string => {
    const field = fieldOf(map, role);
    if (!field || !name) return '';
    return others.length ? `UPPER(${field}) IN ('${[name, ...others].join("','")}')` : `UPPER(${field}) = '${name}'`;
  };
  if (kind === 'county') return '1=1';
  if (kind === 'zip') return zipIs({ map, longZips }, value);
  if (kind === 'town') return is('city', sqlTowns(value));
  // A subdivision's name is unique only inside a town.
  const named = is('subdivision', [_ctySqlCity(value)]);
  return named && [named, is('city', sqlTowns(city))].filter(Boolean).join(' AND ');
}

export const _nbhKey = ({ id }: Pick<County, 'id'>, { kind, value, city }: Pick<Scope, 'kind' | 'value' | 'city'>): string =>
  [id, kind, value, kind === 'subdivision' ? city : ''].map((part) => _ctySqlCity(part).toLowerCase()).join('|');

/** The id of the figures that are kept for an area. */
export const hoodId = (key: string): string => `Hood-${createHash('sha256').update(key).digest('hex').slice(0, 16)}`;

/** A zip is named as one, never dressed up as a neighbourhood. */
export function _nbhLabel({ kind, value }: Pick<Scope, 'kind' | 'value'>): string {
  if (kind === 'zip') return `zip ${value}`;
  return value === value.toUpperCase() ? _ctyTitle(value) : value;
}

function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = sorted.length / 2;
  return sorted.length % 2 ? sorted[Math.floor(middle)]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}
const medianOf = (values: readonly number[]): number => (values.length < fewestPrices ? 0 : Math.round(median(values)));

export interface HoodAnswer {
  hood: Hood | null;
  cached: boolean;
  none: 'nocounty' | 'noscope' | '';
  /** Why older figures are given in the place of fresh ones. */
  stale: string;
}
export interface Hoods {
  kept(county: Pick<County, 'id'>, scope: Scope): Hood | undefined;
  /** The kept figures while they are fresh, else those of the county; older ones where it can't be read. Throws without any. */
  read(county: County, scope: Scope, force?: boolean): Promise<{ hood: Hood; cached: boolean; stale: string }>;
  _nbhGet(propertyId: string, options?: { force?: boolean }): Promise<HoodAnswer>;
}
export const hoods: Service<Hoods> = service('the figures of neighbourhoods');

const zipOf = ({ kind, value, zip }: Scope): string => (kind === 'zip' ? value : zip);
const isFresh = ({ now }: App, hood: Hood | undefined): hood is Hood =>
  hood !== undefined && now() - (Date.parse(hood.at) || 0) < NBH_FRESH_MS;

async function _nbhCompute(app: App, county: County, scope: Scope): Promise<Hood> {
  const [inScope, dated] = [_nbhWhere(county, scope), fieldOf(county.map, 'deedDate')];
  if (!inScope) throw new Error(`${county.name} has no field that names ${_nbhLabel(scope)}.`);
  if (!dated) throw new Error(`${county.name} does not say when homes change hands.`);
  const now = app.now();
  const where = `${inScope} AND ${_ctyDateWin(county, dated, now - 365 * dayMs, now + dayMs)}`;
  const roles = ['deedDate', 'saleDate', 'salePrice', 'sqft', 'yearBuilt', 'use', 'address', 'city', 'zip', 'parcel'] as const;
  const fields = [...new Set(roles.flatMap((role) => _ctyFieldList(county.map[role])))];
  const [{ rows, more }, acs] = await Promise.all([
    readRows(app, county, { where, fields, most: mostSales, order: `${dated} DESC` }),
    _acsRead(app, zipOf(scope)),
  ]);
  const sold: CountyRow[] = [];
  await eachInSteps(rows, (attributes) => {
    const row = _ctyMapRow(county, attributes);
    if (isHome(county.map, row)) sold.push(row);
  });
  const quarterAgo = now - 90 * dayMs;
  const priced = sold.flatMap((row) => {
    const sale = _ctyPrice(row);
    return sale && sale.price >= smallestPrice ? [{ row, ...sale, perSqft: _bzNum(row.sqft) > 0 ? sale.price / _bzNum(row.sqft) : 0 }] : [];
  });
  const perSqft = priced.filter((sale) => sale.perSqft);
  const sales: Sale[] = priced.slice(0, shownSales).map(({ row, at, price }) => ({
    address: _ctyTitle(_ctyStreet(row.fullAddress, row.city, row.zip, row.state)),
    at,
    price,
  }));
  return {
    at: new Date(now).toISOString(),
    county: county.name,
    label: _nbhLabel(scope),
    scope,
    soldYear: more ? await countRows(app, county, where) : sold.length,
    soldQuarter: sold.filter(({ deedMs }) => deedMs >= quarterAgo).length,
    medianSold: medianOf(priced.map(({ price }) => price)),
    priced: priced.length,
    medianPerSqft: medianOf(perSqft.map((sale) => sale.perSqft)),
    perSqftN: perSqft.length,
    medianPerSqft90: medianOf(perSqft.filter(({ row }) => row.deedMs >= quarterAgo).map((sale) => sale.perSqft)),
    sales,
    acs,
  };
}

/** How many homes the county selects; below none where it refuses the question. */
const _nbhCount = (app: App, county: County, where: string): Promise<number> | -1 =>
  where ? countRows(app, county, where).catch(() => -1) : -1;

/** The scope that holds enough homes: one count, and only for a subdivision. */
async function _nbhPick(app: App, county: County, home: Partial<Property>): Promise<Scope | undefined> {
  const scope = _nbhScopeOf(home, county);
  // One that has figures held enough homes when it was counted.
  if (scope?.kind !== 'subdivision' || app.use(hoods).kept(county, scope)) return scope;
  const fellBackN = await _nbhCount(app, county, _nbhWhere(county, scope));
  if (fellBackN >= NBH_MIN_HOOD) return scope;
  const wider = _nbhScopeOf({ ...home, subdivision: '' }, county);
  return wider ? { ...wider, fellBack: scope.value, fellBackN } : scope;
}

export function makeHoods(app: App): Hoods {
  const { store } = app;
  // Two who ask for one neighbourhood at once wait for one read.
  const reading = new Map<string, Promise<Hood>>();

  async function _nbhPut(key: string, hood: Hood): Promise<void> {
    await store.put('neighbourhood', { id: hoodId(key), key, hood });
    if (store.count('neighbourhood') <= mostKept) return;
    const oldest = store.getAll('neighbourhood').toSorted((a, b) => (Date.parse(b.hood.at) || 0) - (Date.parse(a.hood.at) || 0));
    for (const { id } of oldest.slice(mostKept)) await store.remove('neighbourhood', id);
  }
  /** A key for the Census may have been added since, or put right, and the county's figures stay as they are. */
  async function withCensus(key: string, hood: Hood): Promise<Hood> {
    const { acs, scope } = hood;
    if (!('none' in acs) || (acs.none !== 'nokey' && acs.none !== 'error')) return hood;
    const read = await _acsRead(app, zipOf(scope));
    const now = store.get('neighbourhood', hoodId(key))?.hood ?? hood;
    if (now.at !== hood.at || ('none' in read && read.none === acs.none && read.why === acs.why)) return now;
    const next = { ...hood, acs: read };
    await _nbhPut(key, next);
    return next;
  }
  const hoodsOf: Hoods = {
    kept: (county, scope) => store.get('neighbourhood', hoodId(_nbhKey(county, scope)))?.hood,
    async read(county, scope, force = false) {
      const key = _nbhKey(county, scope);
      const kept = hoodsOf.kept(county, scope);
      if (!force && isFresh(app, kept)) return { hood: await withCensus(key, kept), cached: true, stale: '' };
      const read =
        reading.get(key) ??
        _nbhCompute(app, county, scope)
          .then(async (hood) => {
            await _nbhPut(key, hood);
            return hood;
          })
          .finally(() => reading.delete(key));
      reading.set(key, read);
      try {
        return { hood: await read, cached: false, stale: '' };
      } catch (error) {
        if (!kept) throw error;
        return { hood: kept, cached: true, stale: reasonOf(error) };
      }
    },
    async _nbhGet(propertyId, { force = false } = {}) {
      const home = store.get('property', propertyId);
      if (!home) throw new Refusal('No such home on file.');
      const { county, isGuess } = countyOfHome(app.loadConfig(), home);
      const nothing = { hood: null, cached: false, stale: '' };
      if (!county) return { ...nothing, none: 'nocounty' };
      const scope = await _nbhPick(app, county, home);
      if (!scope) return { ...nothing, none: 'noscope' };
      const read = await hoodsOf.read(county, scope, force);
      // Another county knows nothing of its zip, which is no word on what sold there.
      return isGuess && !read.hood.soldYear ? { ...nothing, none: 'nocounty' } : { ...read, none: '' };
    },
  };
  return hoodsOf;
}
