import { provide, type ServerFeature } from '#core/server/feature.ts';
import { mergeValues } from './door.ts';
import { libraryRoutes } from './library.ts';
import { valuesFor } from './merge.ts';
import { messageFileRoutes } from './message-files.ts';
import { outlookRoutes } from './outlook.ts';
import { answerSendStats } from './send-stats.ts';

export const templates: ServerFeature = {
  services: [provide(mergeValues, (app) => (filling) => valuesFor(app, filling))],
  routes: [...libraryRoutes, answerSendStats, ...messageFileRoutes, ...outlookRoutes],
};
