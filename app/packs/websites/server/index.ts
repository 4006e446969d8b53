import type { ServerFeature } from '#core/server/feature.ts';

export const websites: ServerFeature = {
  config: { withheld: ['siteHostingKey'] },
};
