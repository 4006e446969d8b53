import type { ServerFeature } from '#core/server/feature.ts';
import { libraryRoutes } from './library.ts';
import { messageFileRoutes } from './message-files.ts';
import { outlookRoutes } from './outlook.ts';
import { answerSendStats } from './send-stats.ts';

export const templates: ServerFeature = {
  routes: [...libraryRoutes, answerSendStats, ...messageFileRoutes, ...outlookRoutes],
};
