import { provide, type ServerFeature } from '#core/server/feature.ts';
import { answerAccountEngagement, makeAccountEngagement, REUSE_MS } from './account-run.ts';
import { addUp, communicationWith, metricsOf } from './communication.ts';
import { answerContactRelationship } from './contact-relationship.ts';
import { accountEngagement, communications } from './door.ts';
import { answerStanding } from './standing.ts';

export const engagement: ServerFeature = {
  services: [
    provide(communications, ({ store, now }) => ({
      with: async (companyId, people) => metricsOf(addUp((await communicationWith(store, companyId, people)).values()), now()),
    })),
    provide(accountEngagement, makeAccountEngagement),
  ],
  routes: [answerContactRelationship, ...answerStanding, ...answerAccountEngagement],
  tables: { unaudited: ['account_engagement'] },
  start: (app) => app.every('freeing the engagement of accounts', REUSE_MS, () => app.use(accountEngagement).release(REUSE_MS)),
};
