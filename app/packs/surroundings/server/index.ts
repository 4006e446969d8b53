import { z } from 'zod';
import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { customTypes } from '#book/records/server/door.ts';
import { LI_PAL_APP, LI_PAL_ZONE, surroundings } from '#packs/homes/server/door.ts';
import type { Property } from '#packs/homes/shared/home-records.ts';
import { isOfHere } from '../shared/of-here.ts';
import * as routes from '../shared/surroundings.ts';
import { drawReading, subjectOf } from './draw.ts';
import { makeReadQueue, type ReadQueue } from './queue.ts';
import { _liFor, homeOf } from './reading.ts';

const readQueue: Service<ReadQueue> = service('homes whose surroundings wait to be read');
const sweepEveryMs = 30 * 60_000;
/** An address is corrected field by field. */
const correctedAfterMs = 30_000;
const about = { type: z.string(), id: z.string() };

/** What lies around a home, from public services. */
export const surroundingsFeature: ServerFeature = {
  config: { secrets: ['fbiCrimeKey'] },
  services: [provide(readQueue, makeReadQueue), provide(surroundings, (app) => app.use(readQueue))],
  routes: [
    answer(routes.localInsights, { ...about, force: z.boolean().default(false) }, async ({ type, id, force }, app) => ({
      ok: true,
      ...(await _liFor(app, type, id, force)),
    })),
    answer(
      routes.localInsightsSection,
      { ...about, section: z.string().min(1, 'Name the section.') },
      async ({ type, id, section }, app) => ({
        ok: true,
        ...(await _liFor(app, type, id, true, section)),
      }),
    ),
    answer(
      routes.saveCrimeKey,
      { key: z.string().trim().min(1, 'Paste the key that the FBI’s data service gave you.').max(200) },
      async ({ key }, app) => {
        await app.saveConfig({ fbiCrimeKey: key });
        return { ok: true };
      },
    ),
    answer(
      routes.localInsightsHtml,
      { ...about, mode: z.string().optional(), theme: z.string().optional() },
      ({ type, id, mode, theme }, app) => {
        const home = homeOf(app, type, id);
        if (!home.localInsights) return refuse(404, 'Nothing was read around this home yet.');
        if (!isOfHere(home)) return refuse(409, 'This was read around another address. Press “Read again” first.');
        return {
          ok: true,
          html: drawReading(theme === 'app' ? LI_PAL_APP : LI_PAL_ZONE, home.localInsights, mode === 'rich'),
          subject: subjectOf(home),
        };
      },
    ),
  ],
  homeCard: (_, home) => (home?.localInsights && isOfHere(home) ? { insights: drawReading(LI_PAL_ZONE, home.localInsights, true) } : {}),
  onWrite({ table, action, actor, record }, app) {
    if (table !== 'property' || action === 'delete' || actor !== 'user' || isOfHere(record as Property)) return;
    app.after('the surroundings of a corrected address', correctedAfterMs, () => app.use(readQueue)._liEnqueue(record.id));
  },
  start(app) {
    app.every('the homes of new listings', sweepEveryMs, () =>
      app.use(customTypes).all().has('buyer_zone') ? app.use(readQueue).sweep() : undefined,
    );
  },
};
