import type { ServerFeature } from '#core/server/feature.ts';

export const leads: ServerFeature = {};
