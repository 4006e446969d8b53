import type { ServerFeature } from '#core/server/feature.ts';

export const sitebuilder: ServerFeature = {
  config: { withheld: ['siteHostingKey'] },
};
