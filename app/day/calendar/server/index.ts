import type { ServerFeature } from '#core/server/feature.ts';
import { answerActivities, readTags } from './activities.ts';

export const calendar: ServerFeature = {
  routes: answerActivities,
  start(app) {
    app.after('reading whom activities tag, for the first record that is opened', 1000, () => readTags(app.store));
  },
};
