import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { receivedShares } from '#team/sharing/server/door.ts';
import { importShared } from '../shared/sales-room.ts';
import { salesRoomRoutes, scorecards } from './sales-rooms.ts';

export const teamChat: ServerFeature = {
  transportKinds: { team_stats: scorecards },
  routes: [
    ...salesRoomRoutes,
    answer(importShared, { type: z.string(), payload: z.record(z.string(), z.unknown()) }, async ({ type, payload }, app) => {
      const { id } = await app.use(receivedShares).adopt(type, payload, '');
      return { ok: true, type, id };
    }),
  ],
};
