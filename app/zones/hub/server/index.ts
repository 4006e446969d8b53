import type { ServerFeature } from '#core/server/feature.ts';
import { zoneActivityTool } from './ai-tool.ts';
import { answerZones } from './answer-zones.ts';

export const hub: ServerFeature = {
  routes: answerZones,
  tables: { indexed: { prospect_room: ['entityId'] } },
  aiTools: [zoneActivityTool],
};
