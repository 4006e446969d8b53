import type { ServerFeature } from '#core/server/feature.ts';
import { answerActivities } from './activities.ts';

export const calendar: ServerFeature = {
  routes: answerActivities,
};
