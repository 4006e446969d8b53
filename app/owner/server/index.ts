import type { ServerFeature } from '#core/server/feature.ts';

export const owner: ServerFeature = {
  config: { secrets: ['ownerSecret'] },
};
