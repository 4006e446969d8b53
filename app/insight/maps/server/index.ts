import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { address } from '#core/shared/addresses.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import type { Openings } from '#core/server/http/page.ts';
import { replyOnce } from '#core/server/list-reply.ts';
import { refuse } from '#core/server/reply.ts';
import { tableName } from '#core/shared/records.ts';
import { wall } from '#mail/filing/server/door.ts';
import {
  bulkActions,
  enrichDomains,
  geoBulk,
  geoMap,
  homesOnMap,
  icpFind,
  mapToken,
  placeHome,
  zipCities,
  type MapData,
  type MapHome,
} from '../shared/territory.ts';
import { stateCode } from '../shared/us-states.ts';
import { actOnMany, fillDomains, findFits } from './actions.ts';
import { mapKitToken } from './apple-token.ts';
import { answerCensusTest } from './census.ts';
import { mapHomes } from './door.ts';
import { drawTerritory, mapTables } from './territory.ts';

/** The whole map is worked out once for as long as none of its records changes. */
const kept = new WeakMap<App, { key: string; homes: readonly MapHome[]; drawn: number; map: Promise<MapData> }>();
let drawn = 0;

async function territory(app: App): Promise<{ drawn: number; map: Promise<MapData> }> {
  const homes = await app.use(mapHomes)();
  const key = [
    ...mapTables.map((table) => app.store.tableVersion(table)),
    app.use(wall).version(),
    Math.floor(app.now() / 3_600_000),
  ].join();
  const known = kept.get(app);
  if (known?.key === key && known.homes === homes) return known;
  const map = drawTerritory(app, homes);
  const made = { key, homes, drawn: ++drawn, map };
  kept.set(app, made);
  map.catch(() => kept.delete(app));
  return made;
}

const coordinate = (most: number): z.ZodType<number> => z.number().min(-most).max(most);
const item = z.object({ type: z.string(), id: z.string() });

export const maps: ServerFeature = {
  config: { secrets: ['weatherKitKey', 'mapKitKey'] },
  pageOpenings(config): Openings {
    if (!config.appleMaps) return {};
    const library = address(config, 'mapKitUrl');
    return { 'script-src': [library], 'connect-src': [library, 'https://*.apple-mapkit.com', 'https://*.apple.com'] };
  },
  routes: [
    answerCensusTest,
    answer(geoMap, { ids: z.array(z.string()).optional() }, async ({ ids }, app, asked) => {
      if (ids) return drawTerritory(app, await app.use(mapHomes)(), ids);
      const whole = await territory(app);
      return replyOnce(asked, whole.drawn, () => whole.map);
    }),
    answer(zipCities, { zip: z.string().regex(/^\d{5}$/) }, async ({ zip }, { store, use }) => {
      const companies = await store.findLiteSoon('company', ['companyZip', 'zip', 'companyCity', 'city']);
      const addresses = [
        ...companies.map(({ companyZip, zip: older, companyCity, city }) => [companyZip ?? older, companyCity ?? city]),
        ...(await use(mapHomes)()).map((home) => [home.zip, home.city]),
      ].map(([code, city]) => [String(code ?? ''), String(city ?? '')] as const);
      const cities = addresses.flatMap(([code, city]) => (code.startsWith(zip) ? city.trim().toLowerCase() : []));
      return { ok: true, cities: [...new Set(cities)].filter(Boolean) };
    }),
    answer(icpFind, { state: z.string() }, ({ state }, app) => {
      const code = stateCode(state);
      return code ? findFits(app, code) : refuse(400, 'Choose a state first.');
    }),
    answer(enrichDomains, {}, async (_, app) => ({ ok: true, updated: await fillDomains(app) })),
    answer(
      geoBulk,
      { action: z.enum(bulkActions), items: z.array(item).max(2000), sequenceId: z.string().optional(), text: z.string().optional() },
      (sent, app) => actOnMany(app, sent),
    ),
    answer(homesOnMap, { states: z.string() }, async ({ states }, app) => {
      const wanted = new Set(states.split(','));
      return { ok: true, homes: (await app.use(mapHomes)()).filter(({ state }) => wanted.has(stateCode(state) ?? '')) };
    }),
    answer(
      placeHome,
      { propertyId: z.string(), lat: coordinate(90), lon: coordinate(180) },
      async ({ propertyId, lat, lon }, { store }) => {
        const stored = await store.patch(tableName('property'), propertyId, { lat, lon }, { actor: 'system' });
        return stored ? { ok: true } : refuse(404, 'That property is not on file any more.');
      },
    ),
    answer(mapToken, {}, (_, app) => {
      if (!app.loadConfig().appleMaps) return refuse(403, 'Apple Maps is switched off.');
      const token = mapKitToken(app.loadConfig(), app.now());
      return token
        ? { ok: true, ...token }
        : refuse(200, 'Apple Maps needs a key of your Apple developer account: enter it in Settings → Integrations.');
    }),
  ],
};
