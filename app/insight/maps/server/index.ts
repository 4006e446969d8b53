import type { ServerFeature } from '#core/server/feature.ts';

export const maps: ServerFeature = {
  config: { secrets: ['weatherKitKey'] },
};
