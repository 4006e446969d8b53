import { z } from 'zod';
import { answer, type ServerFeature } from '#core/server/feature.ts';
import { receivedShares } from '#team/sharing/server/door.ts';
import { importShared } from '../shared/sales-room.ts';
import { keepOwnCards, salesRoomRoutes, scorecards } from './sales-rooms.ts';

const halfHour = 30 * 60_000;

export const teamChat: ServerFeature = {
  transportKinds: { team_stats: scorecards },
  routes: [
    ...salesRoomRoutes,
    answer(importShared, { type: z.string(), payload: z.record(z.string(), z.unknown()) }, async ({ type, payload }, app) => {
      const { id } = await app.use(receivedShares).adopt(type, payload, '');
      return { ok: true, type, id };
    }),
  ],
  start(app) {
    app.every('the manager’s numbers on their Sales Rooms', halfHour, () => keepOwnCards(app));
  },
};
