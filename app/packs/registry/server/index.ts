import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { customTypes } from '#book/records/server/door.ts';
import { exportPack, installPack, installPackFile, packList, packWords, type Pack, type PackRow } from '../shared/pack.ts';
import { answerWidgets } from './answer-widgets.ts';
import { contents } from './contents/index.ts';
import { eventTypes, packReads, packs as packsService } from './door.ts';
import { _packLoadLocal, _packSync } from './downloads.ts';
import { _evHomeSweep, followNewEvents, makeEventTypes } from './event-types.ts';
import { bringType, noSuchTypes } from './install.ts';
import { _packSafeObj, _packTypeFromDef } from './pack-type.ts';
import { _vertPlan, withoutEmptyCards } from './plan.ts';
import { _packPromptsTopUp, followRemoved } from './prompts.ts';
import { makePackReads } from './reads.ts';
import { makePacks, packSummary } from './registry.ts';
import { wordsOf } from './words.ts';

const text = z.string().optional();
const syncEveryMs = 12 * 3_600_000;

export const packs: ServerFeature = {
  verticalPacks: contents,
  services: [provide(packsService, makePacks), provide(packReads, makePackReads), provide(eventTypes, makeEventTypes)],
  config: {
    // Whoever could change the key could have any pack believed.
    fromPage: (sent) => Object.fromEntries(Object.entries(sent).filter(([key]) => key !== 'packSigningKey')),
  },
  // A pack that the maker renewed has prompts of its own for an outside assistant.
  promptPacks: ({ use }) =>
    [...use(packsService).VERTICAL_PACKS.values()].map(({ id, types = [], assistantPrompts }) => {
      const { version, mcpPrompts } = use(packsService).loaded.get(id) ?? {};
      return { id, presets: types.map(({ type }) => type), version, mcpPrompts, ownPrompts: assistantPrompts };
    }),
  routes: [
    answer(packList, {}, (_, app) => {
      const { listPacks, getPack, _packsInstalledIds, inUse } = app.use(packsService);
      const [installed, worked] = [new Set(_packsInstalledIds()), new Set(inUse())];
      const rows = listPacks().map(({ id }): PackRow => {
        // As it stands now: the maker may have renewed it.
        const pack = getPack(id)!;
        const { add, extend, ready } = _vertPlan(app, pack);
        return { ...packSummary(pack), plan: { add, extend, ready }, installed: installed.has(id), inUse: worked.has(id) };
      });
      const pages = app.gather('featurePacks').flat();
      const nothing = { add: [], extend: [], ready: [] };
      return {
        ok: true,
        packs: [
          ...rows,
          ...pages.map((page) => ({ ...packSummary(page), feature: page.feature, plan: nothing, installed: page.isOn(app) })),
        ],
      };
    }),
    answer(
      installPack,
      { id: z.string(), types: z.array(z.string()).optional(), sample: z.boolean().optional() },
      async ({ id, types, sample }, app) => {
        const page = app
          .gather('featurePacks')
          .flat()
          .find((one) => one.id === id);
        if (page) {
          await page.turnOn(app);
          return {
            ok: true,
            pack: id,
            label: page.label,
            feature: page.feature,
            created: [],
            extended: [],
            dropped: [],
            bundledCreated: [],
          };
        }
        const pack = app.use(packsService).getPack(id);
        if (!pack) return refuse(404, 'There is no such pack.');
        if (types?.length && !pack.types?.some(({ type }) => types.includes(type))) return refuse(400, noSuchTypes);
        return app.use(packsService).install(pack, { types, sample });
      },
    ),
    answer(packWords, {}, (_, app) => ({ ok: true, ...wordsOf(app) })),
    answer(
      exportPack,
      { id: z.string().min(1), label: text, tagline: text, types: text },
      ({ id, label = '', tagline = '', types = '' }, { use }) => {
        const registry = use(customTypes).all();
        const wanted = types
          .split(',')
          .map((type) => type.trim())
          .filter(Boolean);
        const chosen = wanted.length ? wanted : [...registry.keys()];
        const dropped = chosen.filter((type) => !registry.has(type)).map((type) => ({ type, why: 'this install has no such type' }));
        const shipped = chosen.flatMap((type) => (registry.has(type) ? [_packTypeFromDef(registry.get(type))] : []));
        return { ok: true, pack: { id, label, tagline, types: shipped }, dropped };
      },
    ),
    answer(installPackFile, { pack: z.unknown() }, async ({ pack }, app) => {
      const { id, label, types } = _packSafeObj(pack);
      if (typeof id !== 'string' || !/^[a-z][a-z0-9_]*$/.test(id) || !Array.isArray(types)) return refuse(400, 'This file holds no pack.');
      const shipped: Pack = { id, label: typeof label === 'string' ? label : '', types: types.map(_packTypeFromDef) };
      const { prunedLinks = [], ...whole } = withoutEmptyCards(app, shipped);
      const installed = await app.use(packsService).install(whole);
      const cards = prunedLinks.map((card) => ({ type: card.type, why: `its card “${card.label}” lists a type that is not here` }));
      return { ...installed, dropped: [...installed.dropped, ...cards] };
    }),
    ...answerWidgets,
  ],
  onWrite: (write, app) =>
    Promise.all([followNewEvents(app, write), write.action === 'create' ? bringType(app, write.table) : followRemoved(app, write)]),
  start(app) {
    // The first window already shows what they say.
    app.after('industry packs from the website', 0, () => _packLoadLocal(app));
    app.after('industry packs', 3000, async () => {
      await _packPromptsTopUp(app);
      await _evHomeSweep(app);
    });
    // By then a window is there to be told.
    app.after('newer industry packs at the start', 20_000, () => _packSync(app, 'start'));
    app.every('newer industry packs', syncEveryMs, () => _packSync(app, 'twice a day'));
  },
};
