import type { ServerFeature } from '#core/server/feature.ts';
import { answerFiles } from './record-files.ts';

export const resources: ServerFeature = {
  routes: answerFiles,
};
