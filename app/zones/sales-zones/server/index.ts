import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { readsParts } from '#team/dashboard/server/door.ts';
import { readsStatus } from '../shared/routes.ts';
import { buildDemo } from './demo/build.ts';
import { make, type Upkeep } from './reads-upkeep.ts';
import { recordOf } from './record.ts';

const minute = 60_000;
const _zoneReadsAuto: Service<Upkeep> = service('the upkeep of the reads on managers’ pages');

/** A manager's page: each rep's pipeline, forecast and track record. */
export const salesZones: ServerFeature = {
  services: [provide(_zoneReadsAuto, (app) => make(app.use(readsParts), () => app.now()))],
  routes: [answer(readsStatus, {}, (_, app) => app.use(_zoneReadsAuto).status())],
  workZones: {
    async compose(page, app) {
      if (page.zone.demo) {
        const { work, blocks } = buildDemo(page.now);
        for (const key of Object.keys(page.work)) Reflect.deleteProperty(page.work, key);
        Object.assign(page.work, work);
        page.blocks = blocks;
        return;
      }
      const [own] = page.work.senders ?? [];
      if (page.zone.lens === 'manager' && !page.forPartner && own) Object.assign(own, await recordOf(app, page));
    },
  },
  start(app) {
    app.after('the first reads for managers’ pages', 4 * minute, () => app.use(_zoneReadsAuto)?.run());
    app.every('the reads for managers’ pages', 180 * minute, () => app.use(_zoneReadsAuto)?.run());
  },
};
