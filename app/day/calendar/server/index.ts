import type { ServerFeature } from '#core/server/feature.ts';
import { activitiesCard } from './ai-card.ts';
import { answerActivities, readTags } from './activities.ts';

export const calendar: ServerFeature = {
  routes: answerActivities,
  cardContracts: { activities: activitiesCard },
  start(app) {
    app.after('reading whom activities tag, for the first record that is opened', 1000, () => readTags(app.store));
  },
};
