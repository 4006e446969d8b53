import type { ServerFeature } from '#core/server/feature.ts';

export const sharing: ServerFeature = {
  config: {
    secrets: ['appToken', 'firebaseAuth', 'supabaseAnonKey'],
    withheld: ['e2ePrivKey', 'e2ePrevKeys'],
    mintedOnce: ['e2ePrivKey', 'e2ePubKey'],
  },
};
