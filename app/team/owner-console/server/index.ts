import type { ServerFeature } from '#core/server/feature.ts';

export const ownerConsole: ServerFeature = {
  config: { secrets: ['ownerSecret'] },
};
