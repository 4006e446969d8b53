import { answer, provide, type ServerFeature } from '#core/server/feature.ts';
import { companySides } from '../shared/wall.ts';
import { wall } from './door.ts';
import { makeWall } from './wall.ts';

export const filing: ServerFeature = {
  services: [provide(wall, makeWall)],
  routes: [answer(companySides, {}, async (_, { use }) => ({ ok: true, ...(await use(wall).offWork()) }))],
  tables: { indexed: { lead: ['companyId'] } },
  onWrite: (write, { use }) => use(wall).noteWrite(write),
};
