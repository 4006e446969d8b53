import type { ServerFeature } from '#core/server/feature.ts';
import { enrichmentRoutes } from './enrichment.ts';
import { summaryRoutes } from './summaries.ts';

export const inbox: ServerFeature = {
  routes: [...summaryRoutes, ...enrichmentRoutes],
};
