import { z } from 'zod';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { refuse, type Reply } from '#core/server/reply.ts';
import { boardCompanies, boardZone, bulkOps, changeZones, shareZone, unshareZone, zonesHome, zoneUsage } from '../shared/routes.ts';
import { endShares, farewell, followTeammate, handOver, share, shareWithTeam, unshare, withdrawal } from './teammates.ts';
import { companiesOf, readersOf, sectionsOf, usageOf } from './usage.ts';
import { changeMany, outlineCache, readHome } from './zones-home.ts';

const notFound = (): Reply => refuse(404, 'That zone was not found.');

export const desk: ServerFeature = {
  services: [provide(outlineCache, () => new Map())],
  retried: [withdrawal, farewell],
  onWrite: endShares,
  addressMoved: followTeammate,
  handOver: [handOver],
  ruleActions: { share_zone: shareWithTeam },
  routes: [
    answer(shareZone, { id: z.string(), toEmail: z.string(), notify: z.boolean().optional() }, share),
    answer(unshareZone, { shareId: z.string(), id: z.string(), toEmail: z.string() }, unshare),
    answer(zonesHome, { sync: z.string().optional() }, readHome),
    answer(changeZones, { op: z.enum(bulkOps), ids: z.array(z.string()), look: z.string().optional() }, changeMany),
    answer(boardCompanies, {}, async (_, app) => ({ ok: true, by: await companiesOf(app) })),
    answer(boardZone, { id: z.string() }, ({ id }, { store, loadConfig }) => {
      const zone = store.get('prospect_room', id);
      return zone ? { ok: true, sections: sectionsOf(zone), people: readersOf(zone, loadConfig()) } : notFound();
    }),
    answer(zoneUsage, { id: z.string() }, ({ id }, app) => {
      const zone = app.store.get('prospect_room', id);
      return zone ? usageOf(app, zone) : notFound();
    }),
  ],
};
