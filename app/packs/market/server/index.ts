import { provide, type ServerFeature } from '#core/server/feature.ts';
import { customTypes } from '#book/records/server/door.ts';
import { answerCounty } from './answer-county.ts';
import { hoods, makeHoods } from './areas/hoods.ts';
import { answerPostcards } from './postcards/answer-postcards.ts';
import { countyOwners, makeCountyOwners } from './pull/owners.ts';
import { countyPull, makeCountyPull } from './pull/pull.ts';

const sweepEveryMs = 10 * 60_000;

export const market: ServerFeature = {
  tables: { unaudited: ['neighbourhood'] },
  services: [provide(countyPull, makeCountyPull), provide(countyOwners, makeCountyOwners), provide(hoods, makeHoods)],
  routes: [...answerCounty, ...answerPostcards],
  start(app) {
    app.every('counties that are due', sweepEveryMs, () =>
      // Once the pack's homes were done without, a roll would bring them all back.
      app.use(customTypes).all().has('property') ? app.use(countyPull)._ctyAutoSweep() : undefined,
    );
  },
};
