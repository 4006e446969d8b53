import type { ServerFeature } from '#core/server/feature.ts';
import { answerDeepDiveList } from './dd-list.ts';
import { answerDescribe } from './describe.ts';

export const deepDive: ServerFeature = {
  routes: [answerDeepDiveList, answerDescribe],
};
