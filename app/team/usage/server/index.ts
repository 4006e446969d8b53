import type { ServerFeature } from '#core/server/feature.ts';

export const usage: ServerFeature = {
  config: { secrets: ['usageUsers[].openaiKey', 'usageUsers[].anthropicKey', 'usageUsers[].googleKey'] },
};
