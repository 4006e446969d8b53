import type { ServerFeature } from '#core/server/feature.ts';

export const sequences: ServerFeature = {
  tables: { unaudited: ['scheduled_email'] },
};
