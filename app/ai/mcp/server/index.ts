import type { ServerFeature } from '#core/server/feature.ts';

export const mcp: ServerFeature = {
  config: { secrets: ['mcpServers[].env'] },
};
