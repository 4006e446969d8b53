import type { ServerFeature } from '#core/server/feature.ts';

export const ai: ServerFeature = {
  config: {
    secrets: ['aiApiKey', 'aiCustomKey'],
    defaults: ({ aiProvider = '', aiApiKey = '', aiModel = '' }) => ({ aiProvider, aiApiKey, aiModel }),
  },
};
