import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { domOf } from '#core/shared/domain.ts';
import { newId } from '#core/shared/records.ts';
import type { Refused } from '#core/shared/route.ts';
import '#zones/hub/server/door.ts';
import '#zones/work-zones/server/door.ts';
import { changeSavedLooks, cleanLook, savedLooks, type LookOrder, type SavedLook } from '../shared/site-look.ts';
import { defaultLook, knownLook, LOOKS, setDefaultLook, stampLook } from '../shared/zone-look.ts';
import { lookFromFacts } from './from-facts.ts';
import { readSite } from './read-site.ts';

const [text, number] = [z.string().max(2000).catch(''), z.number().catch(0)];
/** The visited page worked these out, so one that is amiss is dropped and the rest still counts. */
const facts = z.object({
  title: text,
  bg: text,
  text,
  font: text,
  docHeight: number,
  sections: z.array(z.tuple([text, number])).catch([]),
  darkRun: number,
  headerBg: text,
  headerText: text,
  footerBg: text,
  link: text,
  heading: z.object({ color: text, font: text, weight: text, upper: z.boolean().catch(false) }).exactOptional(),
  button: z.object({ bg: text, text, radius: number }).exactOptional(),
  art: z.array(text).catch([]),
  logo: text,
});
const order: z.ZodType<LookOrder> = z.discriminatedUnion('action', [
  z.object({ action: z.literal('read'), url: z.string().max(2000) }),
  z.object({ action: z.literal('fromPage'), url: z.string().max(2000), raw: facts }),
  z.object({ action: z.literal('delete'), id: z.string() }),
]);

/** A site's new look takes the place and the id of its older one, so the zones that wear it follow. */
async function save(app: App, raw: object): Promise<{ ok: true; id: string; saved: SavedLook; looks: SavedLook[] } | Refused> {
  const look = cleanLook(raw);
  if (!look) return { ok: false, error: 'No colors could be read from that site.' };
  const saved = { id: newId('Look'), host: domOf(look.from), name: look.name, look };
  const { siteLooks: looks = [] } = await app.saveConfig(({ siteLooks = [] }) => {
    const older = siteLooks.find(({ host }) => host === saved.host);
    if (older) saved.id = older.id;
    return { siteLooks: older ? siteLooks.map((one) => (one === older ? saved : one)) : [...siteLooks, saved] };
  });
  return { ok: true, id: saved.id, saved, looks };
}

export const looks: ServerFeature = {
  zones: { stampLook },
  workZones: {
    // A page that would differ in its look alone is sent, too.
    compose({ work, stamps }, app) {
      const { siteLook } = stampLook({ zoneKind: 'work', work }, app.loadConfig());
      if (siteLook) stamps.push(JSON.stringify(siteLook));
    },
  },
  routes: [
    answer(savedLooks, {}, (_, app) => ({ ok: true, looks: app.loadConfig().siteLooks ?? [] })),
    answer(changeSavedLooks, order, async (sent, app) => {
      if (sent.action === 'fromPage') return save(app, lookFromFacts(sent.raw, sent.url));
      if (sent.action === 'delete') {
        const left = await app.saveConfig(({ siteLooks = [] }) => ({ siteLooks: siteLooks.filter(({ id }) => id !== sent.id) }));
        return { ok: true, looks: left.siteLooks ?? [] };
      }
      const purpose = 'Reading the colors and fonts of a website for a zone';
      const read = await readSite(sent.url, { fetch: (url, init) => app.fetch(purpose, url, { ...init, outside: true }) });
      return read.ok ? save(app, read.look) : read;
    }),
    answer(defaultLook, {}, (_, app) => {
      const config = app.loadConfig();
      return { ok: true, look: knownLook(config, config.zoneLook) || 'clean', looks: LOOKS };
    }),
    answer(setDefaultLook, { look: z.string().default('') }, async (sent, app) => {
      const look = knownLook(app.loadConfig(), sent.look);
      if (!look) return refuse(400, `Pick one of: ${LOOKS.join(', ')}, or a saved website look.`);
      await app.saveConfig({ zoneLook: look });
      return { ok: true, look, looks: LOOKS };
    }),
  ],
};
