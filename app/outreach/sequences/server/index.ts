import { z } from 'zod';
import { answer, provide, service, type ServerFeature, type Service } from '#core/server/feature.ts';
import { sequenceList } from '../shared/sequence.ts';
import { makeBounces } from './bounces.ts';
import { bounces, sendQueue, statusEffects } from './door.ts';
import { makeSendQueue } from './queue.ts';
import { makeStatusEffects, type StatusWatch } from './status-effects.ts';

const statusWatch: Service<StatusWatch> = service('the watch over statuses');

export const sequences: ServerFeature = {
  services: [
    provide(statusWatch, makeStatusEffects),
    provide(statusEffects, ({ use }) => use(statusWatch)),
    provide(bounces, makeBounces),
    provide(sendQueue, makeSendQueue),
  ],
  routes: [
    answer(sequenceList, { includeArchived: z.string().optional() }, ({ includeArchived }, { store }) => ({
      ok: true,
      sequences: store.getAll('sequence').filter(({ archived }) => includeArchived === '1' || !archived),
    })),
  ],
  tables: { unaudited: ['scheduled_email'], indexed: { scheduled_email: ['contactId', 'status', 'sequenceId', 'sendId'] } },
  onWrite: (write, { use }) => use(statusWatch).noteWrite(write),
};
