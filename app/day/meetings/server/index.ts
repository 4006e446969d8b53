import type { ServerFeature } from '#core/server/feature.ts';

/** A meeting from its preparation over its recording to what follows; each part stands in a folder of its own. */
export const meetings: ServerFeature = {
  services: [],
  routes: [],
  tables: { unaudited: ['detected_meeting'] },
};
