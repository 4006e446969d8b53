import { provide, type ServerFeature } from '#core/server/feature.ts';
import { mergeValues } from './door.ts';
import { libraryRoutes } from './library.ts';
import { valuesFor } from './merge.ts';
import { messageFileRoutes } from './message-files.ts';
import { outlookRoutes } from './outlook.ts';
import { answerSendStats, makeSendTally, sendTally } from './send-stats.ts';

export const templates: ServerFeature = {
  services: [provide(mergeValues, (app) => (filling) => valuesFor(app, filling)), provide(sendTally, makeSendTally)],
  routes: [...libraryRoutes, answerSendStats, ...messageFileRoutes, ...outlookRoutes],
};
