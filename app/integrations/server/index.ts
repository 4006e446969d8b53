import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { importProgressRoute } from '../shared/import-progress.ts';
import { importProgress } from './door.ts';
import { makeImportProgress } from './import-progress.ts';

export const integrations: ServerFeature = {
  services: [provide(importProgress, makeImportProgress)],
  routes: [answer(importProgressRoute, {}, (_sent, app) => app.use(importProgress).importProgress())],
  config: {
    secrets: ['hubspotToken', 'sfClientSecret', 'pipelineCrmToken', 'pipelineCrmAppKey', 'apolloApiKey', 'censusApiKey', 'exportFirebaseAuth'],
    withheld: ['sfOAuth', 'dynOAuth'],
  },
};
