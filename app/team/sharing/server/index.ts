import { chatConnections } from '#ai/chat/server/door.ts';
import { provide, type ServerFeature } from '#core/server/feature.ts';
import { sharingCard } from './ai-card.ts';
import { _previewed, SEND_TO_SHARED_TOOL, SHARE_RECORD_TOOL } from './ai-tools.ts';
import { answerShares } from './answer-shares.ts';
import { answerConnections, connectionKinds, makeChatConnections, sendSavedRequests } from './connections.ts';
import { receivedShares, sharedRoomDesk, shareKeys, shareStamps, transport } from './door.ts';
import { _shareableTypes, adopt } from './received/adopt.ts';
import { answerFeed, appUpdate } from './received/feed.ts';
import { answerReceived, receivedKinds } from './received/items.ts';
import { answerRooms } from './rooms/answer-rooms.ts';
import { answerAskAi } from './rooms/ask-ai.ts';
import { answerChat, chatKind } from './rooms/chat.ts';
import { _fanoutRoomChange, liveRoom, recordDelivery, roomDelivery, sendWhole } from './rooms/delivery.ts';
import { roomKinds } from './rooms/inbound.ts';
import { laterInvitation } from './rooms/invitation.ts';
import { followOrganization, followRecord, removeItem, withdrawKept } from './rooms/items.ts';
import { answerLayoutFollow } from './rooms/layout-follow.ts';
import { followAddress } from './rooms/moved-address.ts';
import { answerPeople } from './rooms/people.ts';
import { handOver, zonesHandOver } from './rooms/take-over.ts';
import { answerIdentity } from './identity.ts';
import { makeShareKeys } from './sealing/keys.ts';
import { _shareStampOrigin } from './share-stamp.ts';
import { answerTransport } from './transport/answer-transport.ts';
import { keepTakingIn, makeTransport } from './transport/transport.ts';

export const sharing: ServerFeature = {
  aiTools: [SHARE_RECORD_TOOL, SEND_TO_SHARED_TOOL],
  services: [
    provide(transport, makeTransport),
    provide(appUpdate, () => ({ available: false, version: '' })),
    provide(shareKeys, makeShareKeys),
    provide(sharedRoomDesk, (app) => ({
      live: (roomId) => liveRoom(app, roomId),
      _fanoutRoomChange: (...given) => _fanoutRoomChange(app, ...given),
      sendWhole: (roomId) => sendWhole(app, roomId),
      removeItem: (...given) => removeItem(app, ...given),
    })),
    provide(receivedShares, (app) => ({
      _shareableTypes: () => _shareableTypes(app),
      adopt: (...given) => adopt(app, ...given),
    })),
    provide(chatConnections, makeChatConnections),
    provide(_previewed, () => new Map()),
    provide(shareStamps, (app) => ({ _shareStampOrigin: (...given) => _shareStampOrigin(app, ...given) })),
  ],
  routes: [
    ...answerRooms,
    ...answerPeople,
    ...answerChat,
    answerAskAi,
    ...answerLayoutFollow,
    ...answerReceived,
    ...answerFeed,
    ...answerConnections,
    ...answerShares,
    ...answerIdentity,
    ...answerTransport,
  ],
  config: {
    secrets: ['appToken', 'firebaseAuth', 'supabaseAnonKey'],
    withheld: ['e2ePrivKey', 'e2ePrevKeys'],
    mintedOnce: ['e2ePrivKey', 'e2ePubKey'],
  },
  tables: {
    unaudited: ['transport_seen', 'e2e_outbox'],
    indexed: { shared_room: ['rootOriginId'], company: ['sharedFromRoom'], note: ['sharedFromNode'], room_chat: ['roomId'] },
    heavy: { shared_room: ['nodes'], shared_with_me: ['payload'] },
  },
  transportKinds: { ...receivedKinds, ...roomKinds, ...connectionKinds, room_chat: chatKind },
  addressMoved: followAddress,
  retried: [recordDelivery, roomDelivery, laterInvitation],
  handOver: [handOver, zonesHandOver],
  onWrite(write, app) {
    const { table, record } = write;
    if (table === 'note' || table === 'activity') return withdrawKept(app, write);
    return table === 'org' ? followOrganization(app, record) : followRecord(app, write);
  },
  cardContracts: { sharing: sharingCard },
  start(app) {
    keepTakingIn(app);
    app.every('requests to connect that wait for sharing', 60_000, () => sendSavedRequests(app));
  },
};
