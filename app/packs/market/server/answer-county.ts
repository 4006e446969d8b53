import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse, Refusal } from '#core/server/reply.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { newId } from '#core/shared/records.ts';
import { stateCode } from '#insight/maps/shared/us-states.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { behindTheScenes, eachInSteps } from '#core/server/pause.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import { US_STATES } from '#insight/maps/shared/us-states.ts';
import { neighbourhoodOf, readMarket, refreshMarket, rereadNeighbourhood, fewestPrices } from '../shared/neighbourhood.ts';
import {
  countyOptions,
  countyRoles,
  crawlCounty,
  fillOwners,
  ownersStatus,
  probeCounty,
  pullStatus,
  recordOwner,
  runSource,
  saveSource,
  searchCounty,
  updateSource,
  type County,
  type CountySource,
  type Places,
  type RoleMap,
} from '../shared/county.ts';
import { hoods } from './areas/hoods.ts';
import { marketRows, refreshAreas } from './areas/market.ts';
import { countyOwners } from './pull/owners.ts';
import { countyPull } from './pull/pull.ts';
import { _ctyCounty, knownCounties } from './rolls/catalogue.ts';
import { crawlServer, probeLayer, searchCounties } from './rolls/find.ts';
import { _ctyArcgis } from './rolls/layer.ts';
import { _mlrAddress, _mlrLayerFields, _mlrPlan, _mlrPlanFields } from './rolls/post.ts';
import { canFilterHomes, fieldOf } from './rolls/roles.ts';
import { _ctyDays, _ctyZip } from './rolls/rows.ts';
import { _ctySources, _ctySrcCounty, shownSources } from './rolls/sources.ts';

/** A field's name goes into the clauses that a layer is asked. */
const field = z.string().regex(/^[\p{L}_][\p{L}\p{N}_.]{0,127}$/u, 'That is no name of a field.');
const map: z.ZodType<RoleMap | undefined> = z.partialRecord(z.enum(countyRoles), z.union([field, z.array(field).min(1).max(5)])).optional();
const typed = z.string().trim().min(1).max(2000);
const places = z.union([z.string().max(4000), z.array(z.string().max(100)).max(200)]).optional();
const days = z.number().overwrite(_ctyDays).optional();
const flag = z.boolean().optional();

const asZips = (given: Places = []): string[] => [...new Set([given].flat().flatMap((text) => text.match(/\b\d{5}\b/g) ?? []))];
/** People write a town with its state, as "Astoria, OR 97103". */
const withoutState = (town: string): string =>
  town.replace(/(?:^|\s+)([a-z]{2})(?:\s+\d{5}(?:-\d{4})?)?$/i, (found, state: string) =>
    Object.hasOwn(US_STATES, state.toUpperCase()) && (found === town || state === state.toUpperCase()) ? '' : found,
  );
/** Towns are parted by commas; one that is named twice, in whatever case, counts once. */
function asTowns(given: Places = []): string[] {
  const towns = [given]
    .flat()
    .flatMap((text) => text.split(/[,;\n]/))
    .map((town) => withoutState(town.trim()))
    .filter(Boolean);
  return [...new Map(towns.toReversed().map((town) => [town.toLowerCase(), town])).values()].toReversed();
}

/** The homes that the user already works with tell which zips are theirs. */
export async function _ctyZipsSuggest(app: App): Promise<{ zip: string; n: number }[]> {
  const counts = new Map<string, number>();
  await eachInSteps(await app.store.findLiteSoon('property', ['zip']).catch(() => []), (home) => {
    const zip = _ctyZip(home.zip);
    if (zip) counts.set(zip, (counts.get(zip) ?? 0) + 1);
  });
  const place = (zip: string): number => (zip.startsWith('0') ? Infinity : Number(zip));
  return [...counts]
    .map(([zip, n]) => ({ zip, n }))
    .toSorted((a, b) => b.n - a.n || (place(a.zip) === place(b.zip) ? 0 : place(a.zip) - place(b.zip)))
    .slice(0, 20);
}

/** The first known county in a state where the user has homes; without homes any may be theirs. */
async function nearOnFile(app: App): Promise<string> {
  const states = new Set<string>();
  await eachInSteps(await app.store.findLiteSoon('property', ['state']), (home) => {
    const state = stateCode(firstText(home, 'state'));
    if (state) states.add(state);
  });
  return knownCounties.find(({ state }) => !states.size || states.has(state))?.id ?? '';
}

/** What some of its rows tell of a county: how they write a home's zip, and its state, in which most owners have their post. */
async function toldByRows(app: App, county: { url: string; map: RoleMap }): Promise<Required<Pick<County, 'state' | 'longZips'>>> {
  const plan = _mlrPlan(county, await _mlrLayerFields(app, county));
  const [where, outFields] = [`${fieldOf(county.map, 'owner')} IS NOT NULL`, _mlrPlanFields(county, plan).join(',')];
  const sample = { where, outFields, returnGeometry: 'false', resultRecordCount: '60', f: 'json' };
  const { features = [] } = await _ctyArcgis(app, county.url, sample).catch(() => ({ features: [] }));
  const states = features.flatMap(({ attributes = {} }) => {
    const post = _mlrAddress(attributes, plan);
    return post.ok ? post.state : [];
  });
  const [most] = Object.entries(Object.groupBy(states, (code) => code)).toSorted(([, a = []], [, b = []]) => b.length - a.length);
  const zips = features.map(({ attributes = {} }) => attributes[fieldOf(county.map, 'zip')]);
  return { state: most?.[0] ?? '', longZips: zips.some((zip) => typeof zip === 'string' && /^\s*\d{5}-?\d{4}/.test(zip)) };
}

/** Starts a read that nobody waits for; what fails stands in its status. */
function inBackground(app: App, work: () => Promise<void>): void {
  behindTheScenes(work).catch((error: unknown) => app.log(`[county] ${reasonOf(error)}`));
}
const startRead = (app: App, id: string): void => inBackground(app, () => app.use(countyPull)._ctyPullRun(id));
const reading = (app: App): string | undefined => {
  const { running, county } = app.use(countyPull).state;
  return running ? `${county} is being read. Wait until that is done.` : undefined;
};

const hoodOf = async (app: App, propertyId: string, force: boolean) => ({
  ok: true as const,
  ...(await app.use(hoods)._nbhGet(propertyId, { force })),
});

export const answerCounty: Answered[] = [
  answer(countyOptions, {}, async (_, app) => ({
    ok: true,
    known: knownCounties.map(({ id, name, state, covers, note, map: fields }) => ({
      id,
      name,
      state,
      covers,
      note,
      canFilterHomes: canFilterHomes(fields),
    })),
    near: await nearOnFile(app),
    sources: shownSources(app.loadConfig()),
    zips: await _ctyZipsSuggest(app),
  })),
  answer(searchCounty, { q: typed }, async ({ q }, app) => ({ ok: true, ...(await searchCounties(app, q)) })),
  answer(probeCounty, { url: typed, map }, async (sent, app) => {
    try {
      return { ok: true, ...(await probeLayer(app, sent.url, sent.map)) };
    } catch (error) {
      if (error instanceof Refusal) throw error;
      return refuse(502, `That layer could not be read: ${reasonOf(error)}`);
    }
  }),
  answer(crawlCounty, { url: typed }, async ({ url }, app) => ({ ok: true, ...(await crawlServer(app, url)) })),
  answer(
    saveSource,
    {
      county: typed,
      zips: places,
      cities: places,
      days,
      homesOnly: flag,
      auto: flag,
      run: flag,
      url: z.url({ protocol: /^https?$/ }).optional(),
      map,
      name: z.string().trim().max(120).optional(),
      nameOrder: z.string().optional(),
    },
    async ({ county, ...sent }, app) => {
      let run = sent.run === true;
      const known = _ctyCounty(county);
      if (!known && !(sent.url && sent.map && fieldOf(sent.map, 'owner')))
        return refuse(400, 'Find and check that county first: it needs a layer that names the owners.');
      const busy = run ? reading(app) : undefined;
      if (busy) return refuse(409, busy);
      const found: Partial<CountySource> = {};
      if (!known) {
        // What was checked is what is kept, with the text fields that hold dates.
        const { url, map: checked, dateText, can } = await probeLayer(app, sent.url!, sent.map);
        run &&= can.sold;
        Object.assign(found, {
          url,
          map: checked,
          dateText,
          name: sent.name || 'A county',
          nameOrder: sent.nameOrder === 'last-first' ? 'last-first' : 'first-last',
          ...(await toldByRows(app, { url, map: checked })),
        } satisfies Partial<CountySource>);
      }
      let id = '';
      const saved = await app.saveConfig((config) => {
        const sources = _ctySources(config);
        const before = sources.find((source) => (known ? source.county === known.id : source.url === found.url));
        id = before?.id ?? newId('County-');
        const source: CountySource = {
          ...before,
          id,
          county: known?.id ?? before?.county ?? id,
          name: known?.name ?? '',
          ...found,
          zips: asZips(sent.zips),
          cities: asTowns(sent.cities),
          days: _ctyDays(sent.days),
          homesOnly: sent.homesOnly === true,
          auto: sent.auto === true,
        };
        return { countySources: before ? sources.map((one) => (one.id === id ? source : one)) : [...sources, source] };
      });
      if (run) startRead(app, id);
      return { ok: true, id, sources: shownSources(saved) };
    },
  ),
  answer(
    updateSource,
    {
      id: typed,
      remove: flag,
      zips: places,
      cities: places,
      days,
      homesOnly: flag,
      auto: flag,
      name: z.string().trim().min(1).max(120).optional(),
    },
    async ({ id, remove, zips, cities, ...more }, app) => {
      const changes = onlyGiven(more);
      let isThere = false;
      const saved = await app.saveConfig((config) => {
        const sources = _ctySources(config);
        isThere = sources.some((source) => source.id === id);
        if (!isThere) return {};
        if (remove) return { countySources: sources.filter((source) => source.id !== id) };
        const patch = {
          ...changes,
          ...(zips !== undefined && { zips: asZips(zips) }),
          ...(cities !== undefined && { cities: asTowns(cities) }),
        };
        return { countySources: sources.map((source) => (source.id === id ? { ...source, ...patch } : source)) };
      });
      return isThere ? { ok: true, sources: shownSources(saved) } : refuse(404, 'That county is not among those you watch any more.');
    },
  ),
  answer(runSource, { id: typed }, ({ id }, app) => {
    const county = _ctySrcCounty(_ctySources(app.loadConfig()).find((source) => source.id === id));
    if (!county) return refuse(404, 'That county is not among those you watch any more.');
    if (!fieldOf(county.map, 'deedDate'))
      return refuse(409, `${county.name} does not say when a home changed hands. It can still tell the owners of the homes on file.`);
    const busy = reading(app);
    if (busy) return refuse(409, busy);
    startRead(app, id);
    return { ok: true };
  }),
  answer(pullStatus, {}, (_, app) => ({ ok: true, ...app.use(countyPull).state, sources: shownSources(app.loadConfig()) })),
  answer(fillOwners, { id: typed }, ({ id }, app) => {
    if (app.use(countyOwners).state.running) return refuse(409, 'Owners are being looked up already.');
    if (!_ctySrcCounty(_ctySources(app.loadConfig()).find((source) => source.id === id)))
      return refuse(404, 'That county is not among those you watch any more.');
    inBackground(app, () => app.use(countyOwners).fill(id));
    return { ok: true };
  }),
  answer(ownersStatus, {}, (_, app) => {
    const { failed: error, ...state } = app.use(countyOwners).state;
    return { ok: true, ...state, error };
  }),
  answer(recordOwner, { propertyId: typed }, async ({ propertyId }, app) => ({
    ok: true,
    ...(await app.use(countyOwners).record(propertyId)),
  })),
  answer(neighbourhoodOf, { propertyId: typed }, ({ propertyId }, app) => hoodOf(app, propertyId, false)),
  answer(rereadNeighbourhood, { propertyId: typed, refresh: flag }, ({ propertyId, refresh }, app) =>
    hoodOf(app, propertyId, refresh !== false),
  ),
  answer(readMarket, {}, (_, app) => ({ ok: true, areas: marketRows(app), sources: shownSources(app.loadConfig()), min: fewestPrices })),
  answer(refreshMarket, { key: z.string(), all: flag, force: flag }, async ({ key, all = false, force = false }, app) => {
    const failed = await refreshAreas(app, key, all, force);
    return { ok: true, areas: marketRows(app), failed };
  }),
];
