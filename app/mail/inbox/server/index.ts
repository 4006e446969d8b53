import type { ServerFeature } from '#core/server/feature.ts';

export const inbox: ServerFeature = {
  routes: [],
};
