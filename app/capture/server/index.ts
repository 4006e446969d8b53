import { mintedKey } from '#core/server/config/minted.ts';
import type { ServerFeature } from '#core/server/feature.ts';

export const capture: ServerFeature = {
  config: { secrets: ['clipToken'], mintedOnce: ['clipToken'] },
  start(app) {
    app.config.whenOpen(() => mintedKey(app.config, 'clipToken', 24));
  },
};
