import { mintedKey } from '#core/server/config/minted.ts';
import type { ServerFeature } from '#core/server/feature.ts';
import { makeKeyRegistration } from './register-key.ts';
import { answerTrackingSummary } from './summary.ts';

export const tracking: ServerFeature = {
  routes: [answerTrackingSummary],
  tables: { indexed: { email_track: ['contactId', 'toKey'] } },
  config: { secrets: ['trackLinkKey'], mintedOnce: ['trackLinkKey'] },
  start(app) {
    const { _trackKeyRegisterSoon } = makeKeyRegistration(app);
    app.config.whenOpen(async () => _trackKeyRegisterSoon(await mintedKey(app.config, 'trackLinkKey', 32)));
  },
};
