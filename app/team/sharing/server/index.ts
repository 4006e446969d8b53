import { z } from 'zod';
import { sendToRoom } from '#ai/chat/shared/conversations.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { sharingCard } from './ai-card.ts';
import { previews, SEND_TO_SHARED_TOOL, SHARE_RECORD_TOOL } from './ai-tools.ts';
import { answerShares } from './answer-shares.ts';
import { shareStamps } from './door.ts';
import { _shareStampOrigin } from './share-stamp.ts';

const nobodyToCarryIt = { ok: false, error: 'Sharing is not set up yet, so no message can leave this computer.' } as const;

export const sharing: ServerFeature = {
  aiTools: [SHARE_RECORD_TOOL, SEND_TO_SHARED_TOOL],
  services: [
    provide(previews, () => new Map()),
    provide(shareStamps, (app) => ({ _shareStampOrigin: (...given) => _shareStampOrigin(app, ...given) })),
  ],
  routes: [answer(sendToRoom, { roomId: z.string(), text: z.string() }, () => nobodyToCarryIt), ...answerShares],
  config: {
    secrets: ['appToken', 'firebaseAuth', 'supabaseAnonKey'],
    withheld: ['e2ePrivKey', 'e2ePrevKeys'],
    mintedOnce: ['e2ePrivKey', 'e2ePubKey'],
  },
  tables: { indexed: { shared_room: ['rootOriginId'] } },
  cardContracts: { sharing: sharingCard },
};
