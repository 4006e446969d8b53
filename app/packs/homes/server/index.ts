import type { ServerFeature } from '#core/server/feature.ts';

export const homes: ServerFeature = {
  config: { secrets: ['mlsFeeds[].secret'] },
};
