import { provide, type ServerFeature } from '#core/server/feature.ts';
import { accountValues } from '#mail/templates/server/door.ts';
import { adoptConsoleAnswers } from './activity/conversation.ts';
import { makeZoneDesk } from './activity/desk.ts';
import { makeZoneActivity } from './activity/pull.ts';
import { zoneActivityTool } from './ai-tool.ts';
import { answerZones } from './answer-zones.ts';
import { answerPublish } from './build/answer-publish.ts';
import { makePreviewMaterial, previewMaterial } from './build/preview-material.ts';
import { components, publishing, rooms, workZoneHelpers, zoneActivity, zoneDesk, zoneMaterial } from './door.ts';
import { makeZoneMaterial } from './material/account.ts';
import { fileSubmissions } from './material/submissions.ts';
import { answerComponents } from './material/answer-components.ts';
import { briefNames, makeAccountValues, makeComponents } from './material/components.ts';
import { answerOpenDeals } from './open-deals.ts';
import { makePublishing, takeDown } from './publishing.ts';
import { _zmSweepTick } from './service/media.ts';
import { makeRooms } from './service/rooms.ts';
import { forgetReader, forgetting } from './erased.ts';
import { followLeaver, leaving } from './left-reader.ts';
import { followAddress } from './moved-address.ts';
import { handOver } from './take-over.ts';
import { makeTurns, turns } from './turns.ts';
import { makeWorkZoneHelpers } from './work-zones.ts';
import { notZoneTeam } from './zone-team.ts';

const minute = 60_000;

export const hub: ServerFeature = {
  services: [
    provide(rooms, makeRooms),
    provide(turns, makeTurns),
    provide(publishing, makePublishing),
    provide(zoneActivity, makeZoneActivity),
    provide(zoneDesk, makeZoneDesk),
    provide(zoneMaterial, makeZoneMaterial),
    provide(previewMaterial, makePreviewMaterial),
    provide(components, makeComponents),
    provide(accountValues, makeAccountValues),
    provide(workZoneHelpers, makeWorkZoneHelpers),
  ],
  routes: [...answerZones, ...answerPublish, ...answerComponents, answerOpenDeals],
  tables: {
    unaudited: ['zone_start'],
    indexed: {
      prospect_room: ['entityId', 'entityType', 'roomToken'],
      component: ['entityId'],
      transcript: ['companyId'],
      psi_audit: ['companyId'],
      room_draft: ['entityId'],
    },
    heavy: { prospect_room: ['content', 'rawBlocks'] },
  },
  config: { secrets: ['agentConsoleUrl'] },
  otherNames: briefNames,
  retried: [takeDown, forgetting, leaving],
  afterErase: forgetReader,
  handOver: [handOver],
  addressMoved: followAddress,
  onWrite: followLeaver,
  zones: {
    async onActs(arrival, app) {
      await fileSubmissions(arrival, app);
      await adoptConsoleAnswers(arrival, app);
    },
  },
  aiTools: [zoneActivityTool],
  notProspect: notZoneTeam,
  start(app) {
    app.every('the activity of zones', 2 * minute, () => app.config.isLocked() || app.use(zoneActivity)._bzActivitySweep());
    app.every('the tidy of the zones’ pictures', 60 * minute, () => app.store.count('prospect_room') && _zmSweepTick(app));
  },
};
