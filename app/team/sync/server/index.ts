import { provide, type ServerFeature } from '#core/server/feature.ts';
import { teammates } from './door.ts';
import { makeTeammates } from './teammates.ts';

export const teamSync: ServerFeature = {
  services: [provide(teammates, makeTeammates)],
  config: { secrets: ['orgSyncKey'] },
};
