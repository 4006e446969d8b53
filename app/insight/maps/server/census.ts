import { z } from 'zod';
import { managedAi } from '#ai/models/server/door.ts';
import { isManaged } from '#ai/models/shared/vendors.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { credentialMask, type Config } from '#core/shared/config.ts';
import { testCensusKey, type CensusFigures, type CensusRead, type Estimate, type NoCensusFigures } from '../shared/census.ts';

/** The newest release that may be out comes first. */
const ACS_YEARS: readonly number[] = [2025, 2024, 2023, 2022, 2021, 2020];
/** Fewer people than this make a ZIP code thin. */
const ACS_THIN = 2500;
const patienceMs = 25_000;
/** After this a newer release may be out, and is looked for. */
const vintageForMs = 30 * 86_400_000;

const degrees = ['B15003_022E', 'B15003_023E', 'B15003_024E', 'B15003_025E'];
const ACS_GET: string = `B01003_001E,B01002_001E,B19013_001E,B19013_001M,B25077_001E,B25077_001M,B25064_001E,B25064_001M,B25003_001E,B25003_002E,\
B25002_001E,B25002_003E,B25035_001E,B15003_001E,${degrees.join()},B08013_001E,B08303_001E`;

interface AcsTable {
  year: number;
  /** The cell of a variable; the Census writes figures as texts and gives the columns in an order of its own. */
  get(variable: string): unknown;
}
/** `soon`: that release is not out yet; `empty`: it has no such area. */
type Fetched = AcsTable | 'soon' | 'empty';

function tableOf(year: number, data: unknown): Fetched {
  if (!Array.isArray(data) || !Array.isArray(data[0])) throw new Error('The Census API answered with something that is not a table.');
  const [names, row] = data as unknown[][];
  if (!row) return 'empty';
  const columns = new Map(names!.map((name, at) => [String(name), at]));
  return { year, get: (variable) => row[columns.get(variable) ?? -1] };
}

async function _acsFetchIncluded(app: App, year: number, zip: string): Promise<Fetched> {
  const outcome = await app.use(managedAi).ask<unknown>('census', { year, zip, get: ACS_GET });
  if (!outcome.ok) throw new Error(outcome.error || `zovira’s Census service said ${outcome.status}`);
  if (outcome.keyProblem) throw new Error('The Census key on zovira’s service is not working -- tell zovira.');
  if (outcome.status === 404) return 'soon';
  if (outcome.status === 204) return 'empty';
  if (outcome.status !== 200) throw new Error(`HTTP ${outcome.status} from the Census API`);
  return tableOf(year, outcome.data);
}

async function _acsFetch(app: App, year: number, zip: string, key: string): Promise<Fetched> {
  if (!key) return _acsFetchIncluded(app, year, zip);
  const query = new URLSearchParams({ get: ACS_GET, for: `zip code tabulation area:${zip}`, key });
  const reply = await app.fetch(
    'Reading public figures of an area',
    `${address(app.loadConfig(), 'censusUrl')}/${year}/acs/acs5?${query}`,
    { signal: AbortSignal.timeout(patienceMs) },
  );
  // A wrong key leads to a page for people, which answers like any other.
  const [, refused] = /(invalid|missing)_key\.html/i.exec(reply.url) ?? [];
  if (refused)
    throw new Error(refused.toLowerCase() === 'invalid' ? 'The Census API did not accept that key.' : 'The Census API wants a key.');
  if (reply.status === 404) return 'soon';
  if (reply.status === 204) return 'empty';
  if (!reply.ok) throw new Error(`HTTP ${reply.status} from the Census API`);
  return tableOf(year, await reply.json().catch(() => undefined));
}

/** A cell as a number; the Census writes what it has no estimate for as a large negative one. */
function _acsNum(cell: unknown): number | undefined {
  const number = typeof cell === 'number' ? cell : Number(String(cell ?? '').trim() || NaN);
  return number >= 0 ? number : undefined;
}
function _acsFig(estimate: unknown, margin: unknown): Estimate | undefined {
  const [v, moe] = [_acsNum(estimate), _acsNum(margin)];
  return v === undefined ? undefined : { v, moe, wide: moe !== undefined && moe > v / 4 };
}
function _acsShare(part: number | undefined, whole: number | undefined): number | undefined {
  return part === undefined || !whole ? undefined : part / whole;
}

function _acsShape({ year, get }: AcsTable, zip: string, at: string): CensusFigures {
  const number = (variable: string): number | undefined => _acsNum(get(variable));
  const [people, minutes, workers] = [number('B01003_001E'), number('B08013_001E'), number('B08303_001E')];
  const withDegree = degrees.map(number).reduce((sum, count) => (sum === undefined || count === undefined ? undefined : sum + count), 0);
  return {
    zip,
    year,
    at,
    people,
    thin: people !== undefined && people < ACS_THIN,
    medianAge: number('B01002_001E'),
    income: _acsFig(get('B19013_001E'), get('B19013_001M')),
    homeValue: _acsFig(get('B25077_001E'), get('B25077_001M')),
    rent: _acsFig(get('B25064_001E'), get('B25064_001M')),
    ownShare: _acsShare(number('B25003_002E'), number('B25003_001E')),
    emptyShare: _acsShare(number('B25002_003E'), number('B25002_001E')),
    degreeShare: _acsShare(withDegree, number('B15003_001E')),
    commuteMin: minutes === undefined || !workers ? undefined : Math.round((minutes / workers) * 10) / 10,
    medianYearBuilt: number('B25035_001E'),
  };
}

/** The user's own key, or the product's service, which holds one. */
const _acsIncluded = (config: Config): boolean => isManaged(config);

/**
 * Who lives in a ZIP code, or which way there is nothing to tell; never fails. It costs one request: the release that
 * answered last is asked first, and a typed key is tried from the newest one on.
 */
export async function _acsRead(app: App, zip: unknown, typedKey?: string): Promise<CensusRead> {
  const config = app.loadConfig();
  const [area] = /\d{5}/.exec(String(zip ?? '')) ?? [];
  if (!area) return { none: 'nozip' };
  const key = (typedKey || config.censusApiKey || '').trim();
  if (!key && !_acsIncluded(config)) return { none: 'nokey' };
  const isRecent = app.now() - Date.parse(config.censusVintageAt ?? '') < vintageForMs;
  const known = !typedKey && isRecent && config.censusVintage ? [config.censusVintage] : [];
  try {
    for (const year of new Set([...known, ...ACS_YEARS])) {
      const found = await _acsFetch(app, year, area, key);
      if (found === 'soon') continue;
      if (found === 'empty') return { none: 'nozcta', year };
      const at = new Date(app.now()).toISOString();
      if (!known.includes(year)) await app.saveConfig({ censusVintage: year, censusVintageAt: at }).catch(() => undefined);
      return _acsShape(found, area, at);
    }
  } catch (error) {
    return { none: 'error', why: reasonOf(error) };
  }
  return { none: 'noyear' };
}

/** In Manhattan, and there in every release. */
const certainZip = '10001';
const inWords: { readonly [None in NoCensusFigures['none']]: string } = {
  nozip: 'The Census needs a ZIP code of five digits.',
  nokey: 'No Census key is set yet. Add yours in Settings.',
  error: 'The Census API could not be read.',
  nozcta: 'The Census API answered, but without the area that it was tested with.',
  noyear: 'The Census Bureau has none of the releases that zovira knows.',
};

export const answerCensusTest: Answered = answer(testCensusKey, { key: z.string() }, async ({ key }, app) => {
  const read = await _acsRead(app, certainZip, key.trim() === credentialMask ? app.loadConfig().censusApiKey : key);
  return 'none' in read ? refuse(200, read.why ?? inWords[read.none]) : { ok: true, year: read.year };
});
