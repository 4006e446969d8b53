import type { ServerFeature } from '#core/server/feature.ts';

export const deals: ServerFeature = {};
