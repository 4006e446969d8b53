import type { ServerFeature } from '#core/server/feature.ts';

export const teamsync: ServerFeature = {
  config: { secrets: ['orgSyncKey'] },
};
