import { z } from 'zod';
import { sendToRoom } from '#ai/chat/shared/conversations.ts';
import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { sharingCard } from './ai-card.ts';
import { previews, SEND_TO_SHARED_TOOL, SHARE_RECORD_TOOL } from './ai-tools.ts';
import { answerShares } from './answer-shares.ts';
import { shareKeys, shareStamps, transport } from './door.ts';
import { answerIdentity } from './identity.ts';
import { makeShareKeys } from './sealing/keys.ts';
import { _shareStampOrigin } from './share-stamp.ts';
import { answerTransport } from './transport/answer-transport.ts';
import { keepTakingIn, makeTransport } from './transport/transport.ts';

const nobodyToCarryIt = { ok: false, error: 'Sharing is not set up yet, so no message can leave this computer.' } as const;

export const sharing: ServerFeature = {
  aiTools: [SHARE_RECORD_TOOL, SEND_TO_SHARED_TOOL],
  services: [
    provide(transport, makeTransport),
    provide(shareKeys, makeShareKeys),
    provide(previews, () => new Map()),
    provide(shareStamps, (app) => ({ _shareStampOrigin: (...given) => _shareStampOrigin(app, ...given) })),
  ],
  routes: [
    answer(sendToRoom, { roomId: z.string(), text: z.string() }, () => nobodyToCarryIt),
    ...answerShares,
    ...answerIdentity,
    ...answerTransport,
  ],
  config: {
    secrets: ['appToken', 'firebaseAuth', 'supabaseAnonKey'],
    withheld: ['e2ePrivKey', 'e2ePrevKeys'],
    mintedOnce: ['e2ePrivKey', 'e2ePubKey'],
  },
  tables: { unaudited: ['transport_seen', 'e2e_outbox'], indexed: { shared_room: ['rootOriginId'] } },
  cardContracts: { sharing: sharingCard },
  start: keepTakingIn,
};
