import type { ServerFeature } from '#core/server/feature.ts';

export const geo: ServerFeature = {
  config: { secrets: ['weatherKitKey'] },
};
