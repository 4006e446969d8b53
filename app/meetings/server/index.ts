import type { ServerFeature } from '#core/server/feature.ts';

export const meetings: ServerFeature = {};
