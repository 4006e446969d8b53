import { provide, type ServerFeature } from '#core/server/feature.ts';
import { adoptConsoleAnswers } from './activity/conversation.ts';
import { makeZoneDesk } from './activity/desk.ts';
import { makeZoneActivity } from './activity/pull.ts';
import { zoneActivityTool } from './ai-tool.ts';
import { answerZones } from './answer-zones.ts';
import { publishing, rooms, sellerPages, zoneActivity, zoneDesk } from './door.ts';
import { makePublishing, takeDown } from './publishing.ts';
import { makeSellerPages } from './seller-pages.ts';
import { _zmSweepTick } from './service/media.ts';
import { makeRooms } from './service/rooms.ts';
import { makeTurns, turns } from './turns.ts';

const minute = 60_000;

export const hub: ServerFeature = {
  services: [
    provide(rooms, makeRooms),
    provide(turns, makeTurns),
    provide(publishing, makePublishing),
    provide(zoneActivity, makeZoneActivity),
    provide(zoneDesk, makeZoneDesk),
    provide(sellerPages, makeSellerPages),
  ],
  routes: answerZones,
  tables: { indexed: { prospect_room: ['entityId', 'entityType', 'roomToken'] }, heavy: { prospect_room: ['content'] } },
  config: { secrets: ['agentConsoleUrl'] },
  retried: [takeDown],
  zones: { onActs: adoptConsoleAnswers },
  aiTools: [zoneActivityTool],
  start(app) {
    app.every('the activity of zones', 2 * minute, () => app.config.isLocked() || app.use(zoneActivity)._bzActivitySweep());
    app.every('the take-down of seller pages', 30 * minute, () => app.use(sellerPages)._szTakeDownSweep());
    app.every('the tidy of the zones’ pictures', 60 * minute, () => app.store.count('prospect_room') && _zmSweepTick(app));
  },
};
