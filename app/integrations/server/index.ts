import type { ServerFeature } from '#core/server/feature.ts';

export const integrations: ServerFeature = {
  config: {
    secrets: ['hubspotToken', 'sfClientSecret', 'pipelineCrmToken', 'pipelineCrmAppKey', 'apolloApiKey', 'censusApiKey', 'exportFirebaseAuth'],
    withheld: ['sfOAuth', 'dynOAuth'],
  },
};
