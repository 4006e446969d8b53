import type { ServerFeature } from '#core/server/feature.ts';
import { apiUsageRoutes } from './api-usage.ts';

export const usage: ServerFeature = {
  routes: apiUsageRoutes,
  config: { secrets: ['usageUsers[].openaiKey', 'usageUsers[].anthropicKey', 'usageUsers[].googleKey'] },
};
