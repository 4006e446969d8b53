import { provide, type ServerFeature } from '#core/server/feature.ts';
import { customTypes } from '#book/records/server/door.ts';
import type { Property } from '#packs/homes/shared/home-records.ts';
import { answerCounty } from './answer-county.ts';
import { hoods, makeHoods } from './areas/hoods.ts';
import { answerPostcards } from './postcards/answer-postcards.ts';
import { countyOwners, makeCountyOwners } from './pull/owners.ts';
import { countyPull, makeCountyPull, noteDropped } from './pull/pull.ts';

const sweepEveryMs = 10 * 60_000;

export const market: ServerFeature = {
  tables: { unaudited: ['neighbourhood', 'county_dropped'] },
  services: [provide(countyPull, makeCountyPull), provide(countyOwners, makeCountyOwners), provide(hoods, makeHoods)],
  routes: [...answerCounty, ...answerPostcards],
  async onWrite({ table, action, record, into }, app) {
    // Of two that were merged, the one that stays is found by its address.
    if (table === 'property' && action === 'delete' && !into) await noteDropped(app, record as Property);
  },
  start(app) {
    app.every('counties that are due', sweepEveryMs, () =>
      // Once the pack's homes were done without, a roll would bring them all back.
      app.use(customTypes).all().has('property') ? app.use(countyPull)._ctyAutoSweep() : undefined,
    );
  },
};
