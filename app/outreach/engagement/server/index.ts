import { provide, type ServerFeature } from '#core/server/feature.ts';
import { addUp, communicationWith, metricsOf } from './communication.ts';
import { answerContactRelationship } from './contact-relationship.ts';
import { communications } from './door.ts';
import { answerStanding } from './standing.ts';

export const engagement: ServerFeature = {
  services: [
    provide(communications, ({ store, now }) => ({
      with: async (companyId, people) => metricsOf(addUp((await communicationWith(store, companyId, people)).values()), now()),
    })),
  ],
  routes: [answerContactRelationship, ...answerStanding],
};
