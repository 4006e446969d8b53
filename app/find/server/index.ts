import type { ServerFeature } from '#core/server/feature.ts';

export const find: ServerFeature = {
  config: { secrets: ['mlsFeeds[].secret'] },
};
